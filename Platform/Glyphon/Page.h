// Pages of shapes, texts and pictures, drawn into bitmaps and PDF documents by the same module as text.
#pragma once
#include "Basework/Data.h"
#include "Glyphon/PageModule.h"
#include "Lattix/Image.h"

// Whether the drawing module can be opened. Without it, texts have no size and nothing is drawn.
bool GYPagesCanBeDrawn();

LXSize GYParagraphGetSize(const glyphon::Paragraph&);

glyphon::Path GYPathWithPolygon(std::span<const LXPoint>);
glyphon::Path GYPathWithRect(const LXRect&);
glyphon::Path GYPathWithRoundedRect(const LXRect&, LXSize corner);

// The image, scaled to `width` x `height` pixels and placed in the rectangle. Returns nullopt if its
// pixels can't be had.
std::optional<glyphon::Picture> GYPictureWithImage(const Ref<LXImage>&, const LXRect&, size_t width, size_t height);

// Draws the page on white, with `scale` pixels for each point. The scale is reduced where the image would have more
// than 64 megapixels, or a side of more than 32767 pixels.
Ref<LXImage> GYPageCreateImage(const glyphon::Page&, double scale);
Ref<BWData> GYDocumentCreatePDFData(const glyphon::Document&);  // nil for a document without pages
