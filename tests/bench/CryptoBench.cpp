// Prints the speed of this library, that of libcrypto and the ratio, all measured in one run.
// Arguments choose rows by a part of their name.
#include "bench/CryptoBench.h"

int main(int argc, char** argv) {
    RunBenchRows({HashBenchRows(), CipherBenchRows(), RsaBenchRows(), CurveBenchRows()}, argc,
                 argv);
}
