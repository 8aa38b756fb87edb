// The code pages in which the radio keeps its texts, a byte a letter: Windows-1252, -1251 and
// -1250. Those who make its settings use them, too.
#pragma once
#include <cstdint>
#include <string_view>

// The characters of bytes 0x7F to 0xFF; 0: none.
constexpr uint8_t CODE_PAGE_START = 0x7F;
inline constexpr char16_t codePages[][130] = {
    u"□€\0‚ƒ„…†‡ˆ‰Š‹Œ\0Ž\0\0‘’“”•–—˜™š›œ\0žŸ"
    u"\u00A0¡¢£¤¥¦§¨©ª«¬\u00AD®¯°±²³´µ¶·¸¹º»¼½¾¿"
    u"ÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏÐÑÒÓÔÕÖ×ØÙÚÛÜÝÞßàáâãäåæçèéêëìíîïðñòóôõö÷øùúûüýþÿ",
    u"□\0\0\0\0\0\0\0\0€\0\0\0\0\0\0\0\0‘’“”\0\0\0\0™\0\0\0\0\0\0"
    u"\0\0\0\0¤\0¦§Ё©\0\0¬\0®\0°\0\0\0\0µ\0·ё\0\0\0\0\0\0\0"
    u"АБВГДЕЖЗИЙКЛМНОПРСТУФХЦЧШЩЪЫЬЭЮЯабвгдежзийклмнопрстуфхцчшщъыьэюя",
    u"\u007F€\0‚\0„…†‡\0‰Š‹ŚŤŽŹ\0‘’“”•–—\0™š›śťžź"
    u"\u00A0ˇ˘Ł¤Ą¦§¨©Ş«¬\u00AD®Ż°±˛ł´µ¶·¸ąş»Ľ˝ľż"
    u"ŔÁÂĂÄĹĆÇČÉĘËĚÍÎĎĐŃŇÓÔŐÖ×ŘŮÚŰÜÝŢßŕáâăäĺćçčéęëěíîďđńňóôőö÷řůúűüýţ˙",
};
static_assert(codePages[0][0xFF - CODE_PAGE_START] == u'ÿ');
static_assert(codePages[1][0xFF - CODE_PAGE_START] == u'я');
static_assert(codePages[2][0xFF - CODE_PAGE_START] == u'˙');

// The first one unless the language has another.
constexpr unsigned codePage_OfLanguage(std::string_view code) {
    if (code.starts_with("ru") || code.starts_with("bg")) return 1;
    return code.starts_with("pl") ? 2 : 0;
}
