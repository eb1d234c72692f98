// Small recipes and the render graphs that they become.
#pragma once
#include <map>

#include "Basework/String.h"
#include "core/hash.h"
#include "core/print.h"
#include "image/image-to-node-map.h"
#include "support/graph-context.h"

namespace VL {

// Builds render graphs from small recipes and prints them, so that a test can compare them as
// text. A TestSource stands at the bottom of a recipe and becomes a Leaf, which passes on the
// source's extent, format and opacity. render_graph works out regions and use counts first, then
// walks the recipe and collects nodes in a map, where it finds the result by the image's digest.
// in_words turns a graph or a recipe into one line.
struct SourceTraits {
  bool opaque = false;
  PixelFormat format = kVLFormatNil;
  float headroom = 0;
};

// A source of any extent. Equal names are equal contents.
class TestSource final : public Image {
 public:
  TestSource(std::string name, const LXRect& extent, SourceTraits traits = {})
      : name_(std::move(name)), extent_(extent), traits_(traits) {
    XXHashHelper hash;
    // Reads name_, since name has been moved from. Extent and traits stay out of the digest, so
    // sources that differ only in these need different names to be told apart.
    hash.addstr(name_);
    digest_ = hash.digest();
    cpuRenderable_ = sourcePassthrough_ = true;
    headroom_ = traits_.headroom;
  }
  Type type() const override { return Type::SurfaceImage; }
  int32_t child_count() const override { return 0; }
  Image* child(int32_t) const override { return nullptr; }
  LXRect extent() const override { return extent_; }
  LXRect extent_unclamped() const override { return extent_; }
  bool alpha_one() const override { return traits_.opaque; }
  LXColorSpace* colorspace() const override { return nullptr; }
  BWDictionary* properties() const override { return nullptr; }
  void print_for_graph_core(FILE* f, const NodeText&) const override { fprintf(f, "%s", name_); }

  // Nested in TestSource so that it can read the private name and traits.
  class Leaf final : public Node {
   public:
    explicit Leaf(const TestSource& s) : source_(&s) {}
    Type type() const override { return Type::SurfaceNode; }
    bool has_program() const override { return false; }
    int32_t child_count() const override { return 0; }
    Node* child(int32_t) const override { return nullptr; }
    void set_child(Ref<Node>, int32_t) override {}
    bool child_type_is_image(int32_t) const override { return false; }
    LXRect extent() const override { return source_->extent(); }
    LXRect extent_unclamped() const override { return source_->extent(); }
    bool may_be_extended_range() const override { return true; }
    bool alpha_one() const override { return source_->alpha_one(); }
    PixelFormat output_format() const override { return source_->traits_.format; }
    void add_args_to_hash(XXHashHelper& hash, uint64_t) const override { hash.add(source_->digest()); }
    std::string short_name() const override { return source_->name_; }

   private:
    // Keeps the source alive as long as the node, which asks it for its answers instead of copying
    // them.
    const Ref<const TestSource> source_;
  };

 protected:
  Ref<Node> render_graph_core(Context&, const ImageToNodeMap&, const RegionMap&, int32_t) const override {
    return make<Leaf>(*this);
  }

 private:
  const std::string name_;
  const LXRect extent_;
  const SourceTraits traits_;
};

// The render graph of a rectangle of a recipe, as the render driver builds it.
inline Ref<Node> render_graph(const Ref<Image>& image, const LXRect& rect, Context& context,
                              ImageToNodeMap* map = nullptr) {
  // Both maps must exist before the walk, as its callbacks read them for each image.
  const RegionMap regions = Image::BuildMapToUnionRoi(image.get(), rect);
  const UseCountMap uses = Image::BuildMapToUseCount(image.get(), context);
  ImageToNodeMap own;
  // A caller's map still holds the nodes after the call. The local one is gone by then, and just
  // the returned node and what it refers to remain.
  ImageToNodeMap& nodes = map ? *map : own;
  GraphObject::traverse_stoppable(
      static_cast<const Image*>(image.get()),
      [&](const Image* i, const Image*, int32_t, int32_t) {
        return i->render_graph_early_out({}, nodes, regions, uses);
      },
      [&](const Image* i, const Image*, int32_t, int32_t) {
        i->add_render_graph_to_map(context, {}, nodes, regions, uses);
      });
  return nodes.findAndRef(image->digest());
}

template <class F>
std::string printed(F write) {
  return stream_to_string(write)->str();
}

// Prints a node or an image with its inputs on one line: "crop [0 0 4 4](affine [2 0 0 2 0 0](source))".
template <class T>
std::string in_words(const T* node) {
  // A missing input is printed as this word too, because the recursion passes inputs on unchecked.
  if (!node) return "none";
  std::string text = printed([&](FILE* f) { node->print_for_graph_core(f); });
  // The first input opens the bracket and later ones follow a comma: inputs a and b give "(a, b)".
  // An input that is used twice is printed twice.
  for (int32_t i = 0; i < node->child_count(); ++i) text += (i ? ", " : "(") + in_words(node->child(i));
  return node->child_count() ? text + ")" : text;
}

}  // namespace VL
