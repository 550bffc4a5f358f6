// Some block ciphers decrypt with a schedule of its own.
#pragma once

enum class KeySchedule { Forward, Inverse };
