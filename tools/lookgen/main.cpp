// lookgen <folder>
//
// Writes the files that the photo effects read: a colour cube for each look, and last the tile of film grain.
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "grain.h"
#include "looks.h"

static bool write(const std::filesystem::path& path, const std::vector<uint8_t>& bytes) {
  std::ofstream file(path, std::ios::binary);
  file.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
  file.close();
  if (!file) std::fprintf(stderr, "lookgen: can't write %s\n", path.c_str());
  return file.good();
}

int main(int argc, char** argv) {
  if (argc != 2) {
    std::fputs("usage: lookgen <folder>\n", stderr);
    return 2;
  }
  const std::filesystem::path folder = argv[1];
  for (const Cube& cube : allCubes())
    if (!write(folder / (cube.name + ".scube"), cube.entries)) return 1;
  return write(folder / "noiseImage.rgba", grainTile()) ? 0 : 1;
}
