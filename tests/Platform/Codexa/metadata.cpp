/*
 * Checks how XMP text becomes a tree of tags and how the tree becomes text again. Most tests build
 * a packet or a tree, pass it through the parser or the writer, often through both, and look up
 * tags by a path such as "h:Channels[0].h:Min". Others make sure that damaged or excessively large
 * input yields null. Several packets are cut out of one shared sample, so changes to that sample
 * affect more than one test.
 */
#include "Codexa/Metadata.h"

#include <gtest/gtest.h>

// Gives null if the text is refused, which the tests check by converting the result to bool.
static Ref<LXImageMetadata> parsed(std::string_view text) {
  return LXImageMetadataCreateFromXMPData(*BWData::withBytes(text.data(), text.size()));
}

// Holds the same kinds of value in different notations: properties as attributes and as elements,
// structures with parseType, with a nested Description and as bare attributes. Other tests cut it
// at " xmlns:h", "<h:Text" and "<x:", so these must stay, in this order of "<x:", " xmlns:h",
// "<h:Text".
static const char* const kPacket = R"(<?xpacket begin="" id="x"?><x:xmpmeta xmlns:x="adobe:ns:meta/">
  <rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">
  <rdf:Description rdf:about="" xmlns:h="http://h/" h:Version="1" h:Headroom="0.5">
    <h:Channels><rdf:Seq>
      <rdf:li rdf:parseType="Resource"><h:Min>-0.5</h:Min><h:Max>2</h:Max></rdf:li>
      <rdf:li><rdf:Description h:Min="-1" h:Gamma="2"/></rdf:li>
      <rdf:li h:Min="-2"/>
    </rdf:Seq></h:Channels>
    <h:Text xml:lang="de">a&lt;b ä</h:Text><h:Empty/>
    <h:Qualified><rdf:Description rdf:value="7" h:Role="lucky"/></h:Qualified>
  </rdf:Description>
  <rdf:Description rdf:about="" xmlns:d="http://d/"><d:Words><rdf:Bag><rdf:li>one</rdf:li><rdf:li>two</rdf:li></rdf:Bag>
  </d:Words></rdf:Description></rdf:RDF></x:xmpmeta><?xpacket end="w"?>)";

TEST(Metadata, ReadsEveryFormOfXMPAndWritesItBack) {
  const auto first = parsed(kPacket);
  // Written and parsed again, the metadata must keep its description and, below, all the values.
  const auto second = LXImageMetadataCreateFromXMPData(*LXImageMetadataCreateXMPData(first));
  EXPECT_EQ(first->description(), second->description());
  // A null text means that the path must find nothing. Fields inside a structure may be named
  // without their prefix. Indexes start at 0, so [3] lies behind the three channels, and "h:Words"
  // fails because Words belongs to the other namespace.
  const struct {
    const char *path, *text;
  } cases[] = {{"h:Version", "1"},
               {"h:Headroom", "0.5"},
               {"h:Channels[0].h:Min", "-0.5"},
               {"h:Channels[0].Max", "2"},
               {"h:Channels[1].Gamma", "2"},
               {"h:Channels[2].Min", "-2"},
               {"h:Channels[3].Min", nullptr},
               {"h:Channels[", nullptr},
               {"h:Text", "a<b ä"},
               {"h:Empty", ""},
               {"h:Qualified.rdf:value", "7"},
               {"d:Words[1]", "two"},
               {"h:Words", nullptr}};
  EXPECT_EQ(LXImageMetadataCopyTagWithPath(second, "h:Text")->language(), "de");
  EXPECT_TRUE(parsed(std::string(kPacket) + std::string(3, '\0')));  // some programs append zero bytes
  for (auto& metadata : {first, second})
    for (auto& c : cases) {
      const auto tag = LXImageMetadataCopyTagWithPath(metadata, c.path);
      EXPECT_EQ(static_cast<bool>(tag), c.text != nullptr) << c.path;
      if (c.text) EXPECT_EQ(tag->text(), c.text) << c.path;
    }
}

TEST(Metadata, RefusesDamage) {
  const std::string packet = kPacket;
  std::string deep = packet.substr(0, packet.find("<h:Text"));
  // Nests 5000 elements inside each other, none of which is closed.
  for (int i = 0; i < 5000; i++) deep += "<h:a>";
  // For the document types the packet starts at "<x:", because a DOCTYPE has to precede the root
  // element.
  for (const std::string& text : {std::string(), std::string("<a/>"), packet.substr(0, packet.size() / 2), deep,
                                  "<!DOCTYPE a [<!ENTITY a \"aaaa\">]>" + packet.substr(packet.find("<x:")),
                                  "<!DOCTYPE a [<!ATTLIST h:a b CDATA \"aaaa\">]>" + packet.substr(packet.find("<x:"))})
    EXPECT_FALSE(parsed(text)) << text.substr(0, 60);
}

// Each name would need a copy of the long namespace.
TEST(Metadata, RefusesSmallTextsThatTakeGigabytes) {
  // The frame ends inside the open Description tag, so a namespace can still be added to it.
  // `attributes` is copied before the tag is closed and continues with attributes, while
  // `elements` goes on with child elements.
  const std::string packet = kPacket, frame = packet.substr(0, packet.find(" xmlns:h"));
  std::string elements = frame + " xmlns:h=\"" + std::string(100'000, 'n') + "\"", attributes = elements;
  elements += ">";
  // 20,000 names with a namespace of 100,000 letters each would take 2 GB if each had its own
  // copy. Both texts are completed below, so they are refused for their size and not for a missing
  // end.
  for (int i = 0; i < 20'000; i++) elements += "<h:a/>", attributes += bwFormat(" h:a%d=\"\"", i);
  EXPECT_FALSE(parsed(elements + "</rdf:Description></rdf:RDF></x:xmpmeta>"));
  EXPECT_FALSE(parsed(attributes + "/></rdf:RDF></x:xmpmeta>"));
}

// Some programs record each change of a photo.
TEST(Metadata, HistoriesMayBeLong) {
  constexpr size_t kChanges = 80'000;
  const std::string packet = kPacket;
  // Keeps the first Description with its attributes and replaces its contents by the history.
  std::string text = packet.substr(0, packet.find(">", packet.find(" xmlns:h"))) + "><h:History><rdf:Seq>";
  for (size_t i = 0; i < kChanges; i++)
    text += "<rdf:li h:action=\"saved\" h:id=\"1\" h:when=\"2\" h:by=\"me\" h:all=\"/\"/>";
  const auto history = LXImageMetadataCopyTagWithPath(
      parsed(text + "</rdf:Seq></h:History></rdf:Description></rdf:RDF></x:xmpmeta>"), "h:History");
  ASSERT_EQ(history->children().size(), kChanges);
  const auto &first = history->children().front()->children(), &last = history->children().back()->children();
  // Compares addresses, not texts: the namespace must be one shared string for different names and
  // entries, and equal names must share theirs. Otherwise the 400,000 fields would each hold
  // copies.
  EXPECT_EQ(&first[1]->space(), &last[2]->space());
  EXPECT_EQ(&first[1]->name(), &last[1]->name());
}

TEST(Metadata, KeepsNamespacesApartThatShareAPrefix) {
  using Tag = LXImageMetadataTag;
  // Both tags would be written as p:N, so the writer has to tell the namespaces apart by other
  // means than this prefix.
  const auto metadata =
      make<LXImageMetadata>(Tag::Children{make<Tag>(Tag::Content{"http://a/", "p", "N", Tag::Kind::Text, "1", {}}),
                                          make<Tag>(Tag::Content{"http://b/", "p", "N", Tag::Kind::Text, "2", {}})});
  const auto back = LXImageMetadataCreateFromXMPData(*LXImageMetadataCreateXMPData(metadata));
  EXPECT_EQ(back->tags()[1]->space() + back->tags()[1]->text(), "http://b/2");
  // A space can't be part of an XML name, so the writer must return null instead of broken XML.
  const auto wrong = make<LXImageMetadata>(Tag::Children{make<Tag>(Tag::Content{"http://a/", "p", "a b"})});
  EXPECT_FALSE(LXImageMetadataCreateXMPData(wrong));
}

// Applications may omit the names of a list's elements.
TEST(Metadata, ListsNeedNoNamesForTheirElements) {
  using Tag = LXImageMetadataTag;
  // The two elements have neither namespace nor name, only a text. The writer must not refuse them
  // as it does the invalid name above.
  const auto words = make<Tag>(
      Tag::Content{.space = "http://a/",
                   .prefix = "a",
                   .name = "words",
                   .kind = Tag::Kind::Bag,
                   .children = {make<Tag>(Tag::Content{.text = "one"}), make<Tag>(Tag::Content{.text = "two"})}});
  const auto xmp = LXImageMetadataCreateXMPData(make<LXImageMetadata>(Tag::Children{words}));
  ASSERT_TRUE(xmp);
  EXPECT_EQ(LXImageMetadataCopyTagWithPath(LXImageMetadataCreateFromXMPData(*xmp), "a:words[1]")->text(), "two");
  for (auto& tag : LXImageMetadataCreateFromXMPData(*xmp)->tags()) EXPECT_EQ(tag->name(), "words");
}

// Photo catalogues only find faces whose fields have the namespaces of the standard.
TEST(Metadata, FaceRegionsHaveTheFieldsOfTheirStandard) {
  // All fields are created in the mwg-rs namespace. The writer must move w to the namespace of
  // dimensions and x to that of areas, while Name keeps its own.
  const auto faces = LXImageMetadataCreateWithValues("http://www.metadataworkinggroup.com/schemas/regions/", "mwg-rs",
                                                     {{"Regions.AppliedToDimensions.w", "16"},
                                                      {"Regions.RegionList[0].Name", "Ann"},
                                                      {"Regions.RegionList[0].Area.x", "0.5"}});
  const auto xmp = LXImageMetadataCreateXMPData(faces);
  // The brackets around each name and value make sure that the prefix belongs to this very
  // element. The last two texts check that the namespaces are declared with the exact addresses.
  for (const char* field :
       {"<stDim:w>16<", "<mwg-rs:Name>Ann<", "<stArea:x>0.5<", "=\"http://ns.adobe.com/xmp/sType/Area#\"",
        "=\"http://ns.adobe.com/xap/1.0/sType/Dimensions#\""})
    EXPECT_NE(xmp->text().find(field), std::string::npos) << field;
}
