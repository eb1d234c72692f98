#include "Glyphon/Draw/Layout.h"

#include <fontconfig/fontconfig.h>
#include <hb.h>
#include <pango/pangofc-fontmap.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <utility>

#include "Basework/ThreadLocal.h"

namespace glyphon {

using Object = BWOwned<void, g_object_unref>;
using FontOptions = BWOwned<cairo_font_options_t, cairo_font_options_destroy>;
using Attributes = BWOwned<PangoAttrList, pango_attr_list_unref>;
using FontDescription = BWOwned<PangoFontDescription, pango_font_description_free>;

constexpr size_t kMostKept = 256;

// Pango keeps a font for each size that it has seen, so now and then it forgets them all.
static void forgetFonts(std::span<const Run> next, PangoContext* context) {
  auto& seen = bwThreadLocal<std::set<std::pair<std::string, double>>>();
  for (const Run& run : next) seen.emplace(run.font, run.size);
  if (seen.size() <= kMostKept) return;
  pango_fc_font_map_cache_clear(PANGO_FC_FONT_MAP(pango_context_get_font_map(context)));
  seen.clear();
}

// Fonts for this thread alone: font maps can't be shared. Glyphs are laid out where the font says, not on whole pixels.
static PangoContext* fonts() {
  auto& context = bwThreadLocal<Object>();
  if (!context) {
    const Object map(pango_cairo_font_map_new());
    auto* fontMap = static_cast<PangoFontMap*>(map.get());
    pango_cairo_font_map_set_resolution(reinterpret_cast<PangoCairoFontMap*>(fontMap), 72);
    context.reset(pango_font_map_create_context(fontMap));
    const FontOptions options(cairo_font_options_create());
    cairo_font_options_set_hint_metrics(options.get(), CAIRO_HINT_METRICS_OFF);
    cairo_font_options_set_hint_style(options.get(), CAIRO_HINT_STYLE_NONE);
    cairo_font_options_set_antialias(options.get(), CAIRO_ANTIALIAS_GRAY);
    auto* c = static_cast<PangoContext*>(context.get());
    pango_cairo_context_set_font_options(c, options.get());
    pango_context_set_round_glyph_positions(c, FALSE);
  }
  return static_cast<PangoContext*>(context.get());
}

static int numberOfFonts() {
  const BWOwned<FcConfig, FcConfigDestroy> current(FcConfigReference(nullptr));
  int number = 0;
  for (const FcSetName set : {FcSetSystem, FcSetApplication})
    if (const FcFontSet* fonts = current ? FcConfigGetFonts(current.get(), set) : nullptr) number += fonts->nfont;
  return number;
}

using Pattern = BWOwned<FcPattern, FcPatternDestroy>;
using Fonts = BWOwned<FcFontSet, FcFontSetDestroy>;

// Those that have this name of that kind, or none.
static Fonts installedFonts(const char* kind, const std::string& name) {
  using Properties = BWOwned<FcObjectSet, FcObjectSetDestroy>;
  const Pattern wanted(FcPatternBuild(nullptr, kind, FcTypeString, name.c_str(), nullptr));
  const Properties told(FcObjectSetBuild(FC_FAMILY, FC_WEIGHT, FC_SLANT, FC_WIDTH, nullptr));
  Fonts found(FcFontList(nullptr, wanted.get(), told.get()));
  return found && found->nfont ? std::move(found) : Fonts();
}

// By its PostScript name, such as "DejaVuSerif-Bold".
static FontDescription installedFont(const std::string& postScriptName) {
  const Fonts found = installedFonts(FC_POSTSCRIPT_NAME, postScriptName);
  return FontDescription(found ? pango_fc_font_description_from_pattern(found->fonts[0], FALSE) : nullptr);
}

static bool isInstalled(const std::string& family) { return installedFonts(FC_FAMILY, family) != nullptr; }

// Whether fontconfig has another font in place of this one than for a name that it never heard.
static bool isReplaced(const std::string& family) {
  const auto fontFor = [](const char* name) {
    const Pattern wanted(FcPatternBuild(nullptr, FC_FAMILY, FcTypeString, name, nullptr));
    FcConfigSubstitute(nullptr, wanted.get(), FcMatchPattern);
    FcDefaultSubstitute(wanted.get());
    FcResult result;
    const Pattern found(FcFontMatch(nullptr, wanted.get(), &result));
    FcChar8* file = nullptr;
    if (found) FcPatternGetString(found.get(), FC_FILE, 0, &file);
    return std::string(file ? reinterpret_cast<const char*>(file) : "");
  };
  return fontFor(family.c_str()) != fontFor("?");
}

// Pango takes the last words of a name for a style or a size, also those of "Times New Roman" and "Exo 2", unless a
// comma ends the family.
static std::string withFamilyEnded(std::string name) {
  for (const auto isFamily : {isInstalled, isReplaced})
    for (size_t end = name.size(); end && end != name.npos; end = name.rfind(' ', end - 1))
      if (isFamily(name.substr(0, end))) return name.insert(end, ",");
  return name;
}

// Whether letters come out as symbols: fonts tell their class in the table OS/2.
static bool drawsSymbols(const PangoFontDescription* wanted) {
  const Object font(pango_context_load_font(fonts(), wanted));
  if (!font) return false;
  hb_face_t* face = hb_font_get_face(pango_font_get_hb_font(static_cast<PangoFont*>(font.get())));
  const BWOwned<hb_blob_t, hb_blob_destroy> table(hb_face_reference_table(face, HB_TAG('O', 'S', '/', '2')));
  constexpr unsigned kClass = 30;
  constexpr char kSymbolic = 12;
  unsigned length = 0;
  const char* bytes = hb_blob_get_data(table.get(), &length);
  return length > kClass && bytes[kClass] == kSymbolic;
}

static auto& fontsByName() { return bwThreadLocal<std::map<std::string, FontDescription>>(); }

// A program may add fonts of its own at any time. Pango looks only once, and so for each thread.
static void lookForNewFonts(int number) {
  static thread_local int before = number;
  if (std::exchange(before, number) == number) return;
  pango_fc_font_map_config_changed(PANGO_FC_FONT_MAP(pango_context_get_font_map(fonts())));
  fontsByName().clear();
}

// Whoever asks for a PostScript name that isn't installed still gets its style.
static const PangoFontDescription* fontNamed(const std::string& name) {
  if (fontsByName().size() > kMostKept) fontsByName().clear();
  FontDescription& font = fontsByName()[name];
  if (!font && name.find(' ') == name.npos) font = installedFont(name);
  if (!font) {
    std::string words;
    bool inStyle = false;
    for (const char c : name) {
      if (inStyle && g_ascii_isupper(c)) words += ' ';
      inStyle |= c == '-';
      words += c == '-' ? ' ' : c;
    }
    font.reset(pango_font_description_from_string(withFamilyEnded(words).c_str()));
    // Many machines have nothing but dingbats for "Impact" and other fancy names. Whoever asks for those by their own
    // name still gets them, since that counts for more than what is merely near.
    if (const char* family = pango_font_description_get_family(font.get()); family && drawsSymbols(font.get()))
      pango_font_description_set_family(font.get(), (std::string(family) + ",Sans").c_str());
  }
  return font.get();
}

std::string validText(const std::string& text) {
  return BWOwned<char, g_free>(g_utf8_make_valid(text.data(), static_cast<gssize>(text.size()))).get();
}

// Pango opens a font's file to choose glyphs, and cairo to draw them. Cairo shares a font between its sizes: one that
// it once couldn't draw stays broken in all of them, until they are forgotten.
static bool isOpen(PangoFont* font) {
  if (!font || hb_face_get_glyph_count(hb_font_get_face(pango_font_get_hb_font(font))) == 0) return false;
  cairo_scaled_font_t* drawn = pango_cairo_font_get_scaled_font(PANGO_CAIRO_FONT(font));
  return drawn && cairo_font_face_status(cairo_scaled_font_get_font_face(drawn)) == CAIRO_STATUS_SUCCESS;
}

bool hasItsFonts(PangoLayout* layout) {
  const Places at(pango_layout_get_iter(layout));
  do {
    const PangoLayoutRun* glyphs = pango_layout_iter_get_run_readonly(at.get());
    if (glyphs && !isOpen(glyphs->item->analysis.font)) return false;  // the end of a line has none
  } while (pango_layout_iter_next_run(at.get()));
  return true;
}

static Layout laidOut(std::span<const Run> runs, std::vector<int>* ends) {
  Layout layout(pango_layout_new(fonts()));
  const Attributes attributes(pango_attr_list_new());
  std::map<PangoAttrType, PangoAttribute*> latest;
  std::string text;
  for (const auto& run : runs) {
    const auto start = static_cast<guint>(text.size());
    text += validText(run.text);
    // Each run keeps its own colours, by which its glyphs are told from others once they are chosen.
    const auto paint = [&](PangoAttribute* a) {
      a->start_index = start;
      a->end_index = static_cast<guint>(text.size());
      pango_attr_list_insert(attributes.get(), a);
    };
    // What neighbours have in common is one, or a word in two colours would lose its kerning and its ligatures.
    const auto arrange = [&](PangoAttribute* a) {
      PangoAttribute*& before = latest[a->klass->type];
      if (before && before->end_index == start && pango_attribute_equal(before, a)) {
        before->end_index = static_cast<guint>(text.size());
        pango_attribute_destroy(a);
      } else {
        paint(before = a);
      }
    };
    const FontDescription font(pango_font_description_copy(fontNamed(run.font)));
    pango_font_description_set_absolute_size(font.get(), run.size * PANGO_SCALE);
    arrange(pango_attr_font_desc_new(font.get()));
    const auto addColor = [&](const RGBA& color, auto* ofColor, auto* ofAlpha) {
      const auto part = [&](size_t i) { return static_cast<guint16>(color[i] * 65535 + 0.5); };
      paint(ofColor(part(0), part(1), part(2)));
      if (ofAlpha) paint(ofAlpha(std::max<guint16>(part(3), 1)));  // 0 would stand for "not set"
    };
    using Alpha = PangoAttribute*(guint16);
    addColor(run.isHollow() ? RGBA{} : run.color, pango_attr_foreground_new, pango_attr_foreground_alpha_new);
    if (run.background) addColor(*run.background, pango_attr_background_new, pango_attr_background_alpha_new);
    if (run.underlines) {
      paint(pango_attr_underline_new(run.underlines > 1 ? PANGO_UNDERLINE_DOUBLE : PANGO_UNDERLINE_SINGLE));
      addColor(run.color, pango_attr_underline_color_new, static_cast<Alpha*>(nullptr));
    }
    if (run.letterSpacing != 0)
      arrange(pango_attr_letter_spacing_new(static_cast<int>(std::lround(run.letterSpacing * PANGO_SCALE))));
    if (run.lineHeight > 0) arrange(pango_attr_line_height_new(run.lineHeight));
    if (ends) ends->push_back(static_cast<int>(text.size()));
  }
  // An empty line at the end is as high as the one before.
  for (const auto& [type, last] : latest)
    if (last->end_index == text.size()) last->end_index = PANGO_ATTR_INDEX_TO_TEXT_END;
  pango_layout_set_text(layout.get(), text.data(), static_cast<int>(text.size()));
  pango_layout_set_attributes(layout.get(), attributes.get());
  return layout;
}

// Whoever once had no file descriptor left to look for fonts, or to open them, would never have them again.
Layout layoutOf(std::span<const Run> runs, std::vector<int>* ends) {
  if (!numberOfFonts()) FcInitReinitialize();
  lookForNewFonts(numberOfFonts());
  forgetFonts(runs, fonts());
  Layout layout = laidOut(runs, ends);
  if (hasItsFonts(layout.get())) return layout;
  pango_fc_font_map_cache_clear(PANGO_FC_FONT_MAP(pango_context_get_font_map(fonts())));
  if (ends) ends->clear();
  return laidOut(runs, ends);
}

}  // namespace glyphon
