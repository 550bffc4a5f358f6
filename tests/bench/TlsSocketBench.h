// The memory that TLS takes in real connections on loopback, on both engines.
#pragma once

void PrintSocketMemory();
