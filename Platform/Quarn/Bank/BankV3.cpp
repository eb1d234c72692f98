// The kernel bank's loops for processors of the level x86-64-v3; the build compiles this file for them.
#define QRN_BANK kQuarnBankFunctionsV3
#include "Quarn/Bank/BankFunctions.inc"
