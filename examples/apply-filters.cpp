// Lists the filters, or applies some to an image:
//
//   apply-filters
//   apply-filters in.png VLBoxBlur inputRadius=8 VLHueAdjust inputAngle=1 out.png
//
// Values are numbers, several numbers as 1,2,3, or the path of another image. The result is a PNG file, or a JPEG file
// if its name ends with .jpg.
#include <Velorin/VLColor.h>
#include <Velorin/VLContext.h>
#include <Velorin/VLFilter.h>
#include <Velorin/VLVector.h>

#include <algorithm>
#include <cstdio>

// Returns the exit code, so that main() can report and leave in one statement.
static int fail(const std::string& why) {
  std::fprintf(stderr, "%s\n", why.c_str());
  return 1;
}

static void listFilters() {
  for (const std::string& category : VLFilter::allCategories()) {
    std::printf("%s\n", VLFilter::localizedNameForCategory(category).c_str());
    for (const std::string& name : VLFilter::filterNamesInCategory(category)) {
      std::printf("  %s", name.c_str());
      // The keys belong to a filter object, so one is made of each name just to ask for them.
      for (const std::string& key : VLFilter::filterWithName(name)->inputKeys()) std::printf(" %s", key.c_str());
      std::printf("\n");
    }
  }
}

// Converts the text to the input's class. Returns nil if it can't be converted.
static Ref<BWObject> valueOf(const std::string& text, const std::string& className) {
  if (className == "VLImage") return VLImage::imageWithContentsOfFile(text);
  // Looks only at the characters, not at whether they form proper numbers. Empty text doesn't
  // count as numbers.
  const bool numbers = !text.empty() && text.find_first_not_of("0123456789+-.,eE") == std::string::npos;
  // Must come before the test for numbers, because a string input takes any text, even an empty
  // one.
  if (className == "BWString") return BWString::box(text);
  if (!numbers) return nullptr;
  std::string list = text;
  std::replace(list.begin(), list.end(), ',', ' ');
  // Turns "1,2,3" into "[1 2 3]", the form that vectors are read from. A single number becomes a
  // vector with one element.
  const auto vector = VLVector::vectorWithString("[" + list + "]");
  if (className == "VLVector") return vector;
  // Three numbers give an opaque color; a fourth is its alpha.
  if (className == "VLColor")
    return VLColor::colorWithRed(vector->X(), vector->Y(), vector->Z(), vector->count() > 3 ? vector->W() : 1);
  // A number input refuses lists, and classes not handled above end here with nil too. The cast
  // gives both branches the same type.
  return className == "BWNumber" && vector->count() == 1 ? Ref<BWObject>(BWNumber::box(vector->X())) : nullptr;
}

// Whatever isn't PNG is written as JPEG, which relies on main() having refused other endings.
static bool write(const Ref<VLImage>& image, const Ref<BWURL>& url, Ref<BWError>* error) {
  const auto context = VLContext::context();
  const auto space = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  return url->pathExtension() == "png"
             ? context->writePNGRepresentationOfImage(image, url, kVLFormatRGBA8, space, nullptr, error)
             : context->writeJPEGRepresentationOfImage(image, url, space, nullptr, error);
}

int main(int count, char** words) {
  if (count == 1) return listFilters(), 0;
  if (count < 3) return fail("apply-filters [<picture> [<filter> [<input>=<value>]...]... <result.png>]");
  const auto url = BWURL::fileURLWithPath(words[count - 1]);
  // Checked before any image is read, so that a wrong name doesn't cost the whole work first.
  if (const std::string type = url->pathExtension(); type != "png" && type != "jpg" && type != "jpeg")
    return fail("The result's name ends in .png or .jpg.");
  auto image = VLImage::imageWithContentsOfFile(words[1]);
  if (!image) return fail(std::string(words[1]) + " is no picture that can be read.");

  // No step in the loop's head: the body moves i past the filter's name and then past its
  // settings. The last word is the result's path and is left out by both loops.
  for (int i = 2; i < count - 1;) {
    const std::string name = words[i++];
    const auto filter = VLFilter::filterWithName(name);
    if (!filter) return fail("There is no filter " + name + ". Without arguments this program lists them.");
    const auto& keys = filter->inputKeys();
    const auto attributes = filter->attributes();
    // The first word without "=" ends the settings and is taken as the next filter's name.
    for (; i < count - 1 && std::string(words[i]).find('=') != std::string::npos; ++i) {
      // Splits at the first "=", so the value may contain others: "inputBackgroundImage=a=b.png"
      // gives the path "a=b.png".
      const std::string word = words[i], key = word.substr(0, word.find('=')), text = word.substr(key.size() + 1);
      if (std::find(keys.begin(), keys.end(), key) == keys.end()) return fail(name + " has no input " + key + ".");
      const std::string className = attributes->valueForKey(key)->valueForKey(kVLAttributeClass)->description();
      const auto value = valueOf(text, className);
      if (!value) return fail(key + " of " + name + " is a " + className + ", which \"" + text + "\" is not.");
      filter->setValue(value, key);
    }
    // Set after the words, so the current image replaces an inputImage given there. A filter
    // without this input ignores the image so far, and its own output takes over.
    if (std::find(keys.begin(), keys.end(), kVLInputImageKey) != keys.end()) filter->setValue(image, kVLInputImageKey);
    image = filter->outputImage();
    if (!image) return fail(name + " gives no image of these inputs.");
  }

  // Read anew, because the variable now holds the last filter's output.
  const auto original = VLImage::imageWithContentsOfFile(words[1])->extent();
  // An infinite image can't be written to a file, so it is cut to the size of the first picture.
  if (LXRectIsInfinite(image->extent())) image = image->imageByCroppingToRect(original);
  Ref<BWError> error;
  if (!write(image, url, &error)) return fail(error->localizedDescription());
}
