// Pages of shapes, texts and pictures, as bitmaps and as PDF documents. The module that draws text draws them too.
#pragma once
#include "Basework/Data.h"
#include "Glyphon/PageModule.h"
#include "Lattix/Image.h"

// Opens the module. Without it texts have no size, and nothing is drawn.
bool GYPagesCanBeDrawn();

LXSize GYParagraphGetSize(const glyphon::Paragraph&);

glyphon::Path GYPathWithPolygon(std::span<const LXPoint>);
glyphon::Path GYPathWithRect(const LXRect&);
glyphon::Path GYPathWithRoundedRect(const LXRect&, LXSize corner);

// The image over the rectangle, in so many pixels. Nothing when its pixels can't be had.
std::optional<glyphon::Picture> GYPictureWithImage(const Ref<LXImage>&, const LXRect&, size_t width, size_t height);

// On white, with `scale` pixels to a point; with fewer where that would be more than 64 megapixels, or too long a side.
Ref<LXImage> GYPageCreateImage(const glyphon::Page&, double scale);
Ref<BWData> GYDocumentCreatePDFData(const glyphon::Document&);  // nil without pages
