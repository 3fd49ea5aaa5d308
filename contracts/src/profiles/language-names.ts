/** A language's tag, then what profiles call it: in English, in Chinese and in the language itself. */
const NAMES: Record<string, string[]> = {
  en: ["english", "英语", "英文", "英語"],
  zh: ["chinese", "mandarin", "中文", "汉语", "漢語", "普通话", "华语"],
  "zh-Hans": ["simplified chinese", "chinese (simplified)", "简体中文"],
  "zh-Hant": ["traditional chinese", "chinese (traditional)", "繁体中文", "繁體中文"],
  yue: ["cantonese", "粤语", "粵語"],
  ja: ["japanese", "日语", "日文", "日本語"],
  ko: ["korean", "韩语", "韩文", "한국어"],
  es: ["spanish", "西班牙语", "西语", "español"],
  pt: ["portuguese", "葡萄牙语", "葡语", "português"],
  fr: ["french", "法语", "法文", "français"],
  de: ["german", "德语", "德文", "deutsch"],
  it: ["italian", "意大利语", "italiano"],
  nl: ["dutch", "荷兰语", "nederlands"],
  pl: ["polish", "波兰语", "polski"],
  sv: ["swedish", "瑞典语", "svenska"],
  ru: ["russian", "俄语", "俄文", "русский"],
  uk: ["ukrainian", "乌克兰语", "українська"],
  tr: ["turkish", "土耳其语", "türkçe"],
  ar: ["arabic", "阿拉伯语", "العربية"],
  hi: ["hindi", "印地语", "हिन्दी"],
  th: ["thai", "泰语", "ไทย"],
  vi: ["vietnamese", "越南语", "tiếng việt"],
  id: ["indonesian", "印尼语", "印度尼西亚语", "bahasa indonesia"],
  ms: ["malay", "马来语", "bahasa melayu"],
  fil: ["filipino", "tagalog", "菲律宾语"],
};

/** The tag for a language's name in lower case. */
export const LANGUAGE_NAMES: ReadonlyMap<string, string> = new Map(
  Object.entries(NAMES).flatMap(([tag, names]) => names.map((name) => [name, tag] as const)),
);
