import { anyOf } from "@plenvaro/contracts/text";

/** The writer speaks of how the reply is made. They read text in the form of `foldText`. */
export const INTERNAL_WORDS_RE = anyOf(
  /\b(?:our|the|my) (?:internal )?knowledge (?:base|cards?)\b|\b(?:provided|given|supplied) (?:materials?|sources?|context|documents?)\b|\binternal (?:notes?|rules?|instructions?)\b/,
  /\b(?:as|i am|i'm) an? (?:ai|artificial intelligence|(?:large )?language model|virtual assistant|chatbot)\b|\bsystem prompt\b/,
  /知识库|知識庫|(?:根据|按照|依据|根據|按照|依據)(?:提供的|给出的|上面的|現有的|现有的)?(?:材料|资料|資料)|材料(?:里|中)(?:写|说|提到|没有|沒有)|(?:作为|我是)(?:一[个名])?(?:ai|人工智能)|语言模型|審批|审批/,
  /ナレッジベース|(?:提供された|手元の)(?:資料|情報)|資料によると|aiアシスタント|言語モデル/,
  /\b(?:wissensdatenbank|sprachmodell|als ki)\b|\b(?:bereitgestellten|vorliegenden) (?:unterlagen|quellen|materialien|informationen)\b/,
  /\b(?:base de connaissances|modele de langage|en tant qu'(?:ia|intelligence artificielle))\b|\b(?:documents?|sources?|informations) fourni(?:e?s)?\b/,
  /\b(?:base de conocimientos?|modelo de lenguaje|como (?:una )?(?:ia|inteligencia artificial))\b|\b(?:materiales|fuentes|documentos) proporcionad[oa]s\b/,
  /\b(?:base di conoscenza|modello linguistico|in quanto (?:ia|intelligenza artificiale))\b|\b(?:materiali|fonti|documenti) fornit[ei]\b/,
  /\b(?:base de conhecimento|modelo de linguagem|como (?:uma )?(?:ia|inteligencia artificial))\b|\b(?:materiais|fontes|documentos) fornecid[oa]s\b/,
);
