#include "Glyphon/Draw/Layout.h"

#include <fontconfig/fontconfig.h>
#include <hb.h>
#include <pango/pangofc-fontmap.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <utility>

#include "Basework/Process/ThreadLocal.h"

namespace glyphon {

using Object = BWOwned<void, g_object_unref>;
using FontOptions = BWOwned<cairo_font_options_t, cairo_font_options_destroy>;
using Attributes = BWOwned<PangoAttrList, pango_attr_list_unref>;
using FontDescription = BWOwned<PangoFontDescription, pango_font_description_free>;

constexpr size_t kMostKept = 256;

// Pango caches a font for each size that it has seen, without a limit. So clear the cache once there are too many.
static void forgetFonts(std::span<const Run> next, PangoContext* context) {
  auto& seen = bwThreadLocal<std::set<std::pair<std::string, double>>>();
  for (const Run& run : next) seen.emplace(run.font, run.size);
  if (seen.size() <= kMostKept) return;
  pango_fc_font_map_cache_clear(PANGO_FC_FONT_MAP(pango_context_get_font_map(context)));
  seen.clear();
}

// This thread's pango context, since font maps can't be shared between threads. Glyphs are positioned as the font says,
// not rounded to whole pixels.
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

// The installed fonts whose family or PostScript name, depending on `kind`, is `name`. Null if there are none.
static Fonts installedFonts(const char* kind, const std::string& name) {
  using Properties = BWOwned<FcObjectSet, FcObjectSetDestroy>;
  const Pattern wanted(FcPatternBuild(nullptr, kind, FcTypeString, name.c_str(), nullptr));
  const Properties told(FcObjectSetBuild(FC_FAMILY, FC_WEIGHT, FC_SLANT, FC_WIDTH, nullptr));
  Fonts found(FcFontList(nullptr, wanted.get(), told.get()));
  return found && found->nfont ? std::move(found) : Fonts();
}

// Finds a font by its PostScript name, such as "DejaVuSerif-Bold".
static FontDescription installedFont(const std::string& postScriptName) {
  const Fonts found = installedFonts(FC_POSTSCRIPT_NAME, postScriptName);
  return FontDescription(found ? pango_fc_font_description_from_pattern(found->fonts[0], FALSE) : nullptr);
}

static bool isInstalled(const std::string& family) { return installedFonts(FC_FAMILY, family) != nullptr; }

// Whether fontconfig has a substitute for this family other than its default font, which it returns for unknown names.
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

// Puts a comma after the family in a font's name. Without one, pango takes the last words for a style or a size, even
// in "Times New Roman" and "Exo 2".
static std::string withFamilyEnded(std::string name) {
  constexpr size_t kLongestFamily = 100;  // limits the time, because fontconfig is asked for each word
  for (const auto isFamily : {isInstalled, isReplaced})
    for (size_t end = std::min(name.size(), kLongestFamily); end && end != name.npos; end = name.rfind(' ', end - 1))
      if (isFamily(name.substr(0, end))) return name.insert(end, ",");
  return name;
}

// Whether the font has symbols in place of letters, according to the family class in its OS/2 table.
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

// Programs may add fonts at any time, but pango looks for them only once on each thread. So make it look again when
// their number has changed.
static void lookForNewFonts(int number) {
  static thread_local int before = number;
  if (std::exchange(before, number) == number) return;
  pango_fc_font_map_config_changed(PANGO_FC_FONT_MAP(pango_context_get_font_map(fonts())));
  fontsByName().clear();
}

// The font for a name. If it is a PostScript name that isn't installed, it is split into words, to get at
// least its style.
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
    // For "Impact" and other display fonts, many systems only find a symbol font. Use a sans-serif font then. Symbol
    // fonts that are asked for by their own name are still used, since an exact match goes before a substitute.
    if (const char* family = pango_font_description_get_family(font.get()); family && drawsSymbols(font.get()))
      pango_font_description_set_family(font.get(), (std::string(family) + ",Sans").c_str());
  }
  return font.get();
}

std::string validText(const std::string& text) {
  return BWOwned<char, g_free>(g_utf8_make_valid(text.data(), static_cast<gssize>(text.size()))).get();
}

// Whether both pango, which chooses the glyphs, and cairo, which draws them, could open the font's file. If cairo fails
// once, the font stays broken in all sizes until the cache is cleared.
static bool isOpen(PangoFont* font) {
  if (!font || hb_face_get_glyph_count(hb_font_get_face(pango_font_get_hb_font(font))) == 0) return false;
  cairo_scaled_font_t* drawn = pango_cairo_font_get_scaled_font(PANGO_CAIRO_FONT(font));
  return drawn && cairo_font_face_status(cairo_scaled_font_get_font_face(drawn)) == CAIRO_STATUS_SUCCESS;
}

bool hasItsFonts(PangoLayout* layout) {
  const Places at(pango_layout_get_iter(layout));
  do {
    const PangoLayoutRun* glyphs = pango_layout_iter_get_run_readonly(at.get());
    if (glyphs && !isOpen(glyphs->item->analysis.font)) return false;  // `glyphs` is null at the end of a line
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
    // For colours and underlines, each run has attributes of its own. Pango applies them after it has chosen the
    // glyphs, and divides the glyphs by them, so that each can be assigned to its run.
    const auto paint = [&](PangoAttribute* a) {
      a->start_index = start;
      a->end_index = static_cast<guint>(text.size());
      pango_attr_list_insert(attributes.get(), a);
    };
    // For attributes that affect the choice of glyphs, neighbouring runs share one if they are equal. Otherwise a word
    // in two colours would lose its kerning and ligatures.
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
      if (ofAlpha) paint(ofAlpha(std::max<guint16>(part(3), 1)));  // an alpha of 0 would mean "not set"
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
  // Makes an empty last line as high as the one before.
  for (const auto& [type, last] : latest)
    if (last->end_index == text.size()) last->end_index = PANGO_ATTR_INDEX_TO_TEXT_END;
  pango_layout_set_text(layout.get(), text.data(), static_cast<int>(text.size()));
  pango_layout_set_attributes(layout.get(), attributes.get());
  return layout;
}

// If there were no fonts, or some couldn't be opened, this tries again with cleared caches: the process may just have
// been out of file descriptors for a while.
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
