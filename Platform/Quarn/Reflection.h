// Descriptions of functions: their parameters and constants.
#pragma once
#include <string>
#include <vector>

#include "Quarn/Types.h"

// A constant that a function uses.
struct QRNFunctionConstant {
  std::string name;  // the name with its namespaces
  QRNDataType type = QRNDataTypeNone;
  uint32_t index = 0;
};

struct QRNStructMember {
  std::string name;
  QRNDataType dataType = QRNDataTypeNone;
};
// A parameter of a function, or of a pipeline with the index that it is bound to. Functions that are neither kernels
// nor stitchable list the members of their structures as parameters, "name.coerce0" and so on.
struct QRNArgument {
  std::string name;
  QRNArgumentType type = QRNArgumentTypeValue;
  QRNDataType dataType = QRNDataTypeNone;
  QRNArgumentAccess access = QRNArgumentAccessReadOnly;
  uint32_t index = 0;
  std::string structName;                // name of a structure, with its namespaces
  std::vector<QRNStructMember> members;  // members of a structure
};
