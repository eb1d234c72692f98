/*
 * Counts a TIFF file's pages, and describes or decodes one chosen by index.
 */
#pragma once
#include "Codexa/Modules.h"

size_t countPages(codexa::File);
bool describe(codexa::File, size_t page, codexa::Picture&);
bool decode(codexa::File, size_t page, const codexa::Picture&, uint8_t* pixels, size_t rowBytes, uint16_t* alpha,
            const codexa::ForEachRange&);
