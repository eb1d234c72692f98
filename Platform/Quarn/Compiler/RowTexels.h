#pragma once
#include "Quarn/Compiler/Program.h"

namespace quarn {

// Emits inline code that converts between a row of texels, in the most common formats, and lanes of colours. It gives
// the same bits as the device's functions.
class RowTexels {
 public:
  using Color = llvm::SmallVector<llvm::Value*, 4>;
  struct Format {
    llvm::Value* isIt;  // whether the texture has this format
    unsigned bytes;     // size of a texel
    Color (RowTexels::*decode)(llvm::Value* texels);
    llvm::Value* (RowTexels::*encode)(llvm::ArrayRef<llvm::Value*> color);
  };

  RowTexels(llvm::IRBuilder<>& b, unsigned count, llvm::Value* format);
  void readMapsToo();  // adds formats of one or two half floats, without `encode`
  llvm::SmallVector<Format, 5> formats;

 private:
  Color decodeBytes(llvm::Value*), decodeShorts(llvm::Value*);
  template <unsigned Channels>
  Color decodeHalves(llvm::Value*);
  llvm::Value* encodeBytes(llvm::ArrayRef<llvm::Value*>);
  llvm::Value* encodeShorts(llvm::ArrayRef<llvm::Value*>);
  llvm::Value* encodeHalves(llvm::ArrayRef<llvm::Value*>);

  llvm::Value* is(unsigned number) const { return b.CreateICmpEQ(format, b.getInt32(number)); }
  llvm::Type* lanesOf(llvm::Type* t) const { return llvm::FixedVectorType::get(t, count); }
  llvm::Value* scaled(llvm::Value* numbers, llvm::Value* factor);
  llvm::Value* inEachVector(llvm::ArrayRef<llvm::Value*> color, float most,
                            llvm::function_ref<llvm::Value*(llvm::ArrayRef<llvm::Value*> steps)> pack);

  llvm::IRBuilder<>& b;
  const unsigned count;
  const bool widest = count == QRN_LANES;
  llvm::Value *const format, *const blueFirst;
};

}  // namespace quarn
