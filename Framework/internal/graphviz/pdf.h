// Writes graphs as pages of a PDF document.
#pragma once
#include "Basework/Data.h"
#include "graphviz/drawing.h"

class PDFRenderer final : public LXRenderer {
 public:
  PDFRenderer() : LXRenderer(".pdf") {}
  void flushRender() override;
  const Ref<BWData>& pdfdata() const { return data_; }  // nil before flushRender(), and without pages

 private:
  Ref<BWData> data_;
};
