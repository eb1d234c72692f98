// The kernel bank's loops for processors of the level x86-64-v4; the build compiles this file for them.
#define QRN_BANK kQuarnBankFunctionsV4
#include "Quarn/Bank/BankFunctions.inc"
