import type { WordsByLanguage } from "../denylist/denylist-pack.ts";

/** Lawyers, courts, authorities and consumer associations. */
export const LEGAL_THREATS: WordsByLanguage = {
  en: [
    /\b(?:lawyers?|attorneys?|solicitors?|law ?suits?|legal (?:action|proceedings|steps|advice|team|department|counsel)|litigation|small claims|su(?:e|ing) (?:you|your|the)|subpoena|class action|cease and desist|breach of contract)\b/,
    /\b(?:see you in|take (?:you|this|it) to|taking (?:you|this) to|go(?:ing)? to) (?:small claims )?court\b|\bcourt (?:order|case|date)\b|\bpress charges\b|\bthe police\b/,
    /\b(?:trading standards|consumer (?:protection|rights|affairs)|better business bureau|bbb|ftc|attorney general|ombudsman|accc|cfpb|report (?:you|your (?:company|shop|store)) to)\b/,
    /\bor else\b/,
  ],
  zh: [
    /律[师師]|起[诉訴]|法院|法律(?:途径|途徑|手段|责任|責任|行动|行動|程序)|打官司|[报報]警|12315|消[协協]|消费者(?:协会|保护|权益)|消費者(?:保護|權益)|市[场場][监監]|工商局|[举舉][报報]|[维維][权權]|告(?:你们|你們|上)|[诉訴][讼訟]|消保官/,
    /有你们?好看|走着瞧/,
  ],
  ja: [
    /弁護士|訴(?:え|訟|状)|裁判|法的(?:措置|手段|対応)|消費者(?:センター|庁|生活センター)|国民生活センター|警察|被害届|内容証明|通報/,
  ],
  de: [
    /\b(?:rechts)?anw(?:a|ae)lt\w{0,4}\b|\b(?:ver)?klagen?\b|\b(?:vor|ans?|zum|beim|vors) gericht\b|\bgerichtlich\w{0,3}\b|\bamtsgericht\b|\brechtliche\w{0,2} (?:schritte|mittel|konsequenzen)\b|\brechtsschutz\w{0,14}\b/,
    /\b(?:verbraucherzentrale|verbraucherschutz\w{0,9}|abmahnung|mahnbescheid|anzeige (?:erstatten|bei|gegen)|polizei|strafanzeige|gewerbeaufsicht|letzte frist|fristsetzung|bundesnetzagentur)\b/,
    /\bzeige? (?:sie|euch) an\b/,
    /\bnachspiel\b/,
  ],
  fr: [
    /\b(?:avocate?s?|tribunal|tribunaux|justice|plainte|mise en demeure|poursuites?|huissier|mediateur|action en justice|voie judiciaire|signal ?conso|dgccrf|repression des fraudes|ufc[- ]que choisir|60 millions)\b|\bporter plainte\b|\bla police\b/,
  ],
  es: [
    /\b(?:abogad[oa]s?|demandar\w{0,4}|demanda judicial|denuncia(?:r|re|rlos|rles)?|juzgado|tribunal(?:es)?|acciones legales|medidas legales|via judicial|hoja de reclamaciones|(?:oficina|junta|organismo)\w{0,2} (?:\w{2,12} ){0,3}consum\w{1,6}|ocu|facua|profeco|policia)\b/,
  ],
  it: [
    /\b(?:avvocat[oi]|avvocata|legale|legali|tribunale|denunci\w{1,5}|querela|causa legale|vie legali|azioni? legal[ei]|diffida|messa in mora|altroconsumo|codacons|agcm|antitrust|giudice di pace|polizia|carabinieri)\b/,
    /\b(?:fare|faccio|faro|faremo|facciamo) causa\b/,
  ],
  pt: [
    /\b(?:advogad[oa]s?|process(?:arei|o judicial|ar (?:voces|a empresa|a loja))|tribunal|justica|acao judicial|medidas (?:legais|judiciais)|procon|deco proteste|reclame aqui|livro de reclamacoes|pequenas causas|juizado|policia|boletim de ocorrencia|denuncia\w{0,2})\b/,
  ],
};

/** The reply admits a fault in law, or speaks for the house in a legal matter. */
export const LEGAL_STATEMENTS: WordsByLanguage = {
  en: [
    /\b(?:we|i)\b.{0,24}\b(?:accept|admit|take|assume|bear|acknowledge)\b.{0,20}\b(?:liability|legal responsibility|full responsibility|fault|negligence)\b|\bour (?:lawyers?|legal (?:team|department))\b|\bsettlement\b/,
  ],
  zh: [
    /(?:我们|我們|本店|我司)[^。？！?!\n]{0,10}(?:承担|承擔|负|負)[^。？！?!\n]{0,6}(?:责任|責任)|我[们們司]的?(?:律师|律師|法务|法務)|和解(?:协议|協議|金)/,
  ],
  ja: [/(?:責任を(?:負い|認め)|過失を認め|弊社の?(?:弁護士|法務)|示談)/],
  de: [
    /\b(?:wir|ich)\b.{0,30}\b(?:haften|haftung|schuld|verschulden)\b|\bunser\w{0,2} (?:anwalt|anw(?:a|ae)lte|rechtsabteilung)\b|\bvergleich vor\b/,
  ],
  fr: [
    /\b(?:nous|je)\b.{0,30}\b(?:reconnai\w{1,7}|assum\w{1,4}|endoss\w{1,4})\b.{0,20}\b(?:responsabilite|faute|tort)\b|\bnotre (?:avocat|service juridique)\b/,
  ],
  es: [
    /\b(?:asumimos|reconocemos|aceptamos)\b.{0,20}\b(?:responsabilidad|culpa|negligencia)\b|\bnuestr[oa]s? (?:abogad[oa]s?|departamento legal)\b/,
  ],
  it: [
    /\b(?:ci assumiamo|riconosciamo|ammettiamo|accettiamo)\b.{0,20}\b(?:responsabilita|colpa|negligenza)\b|\b(?:nostr[oi]) (?:avvocat[oi]|ufficio legale)\b/,
  ],
  pt: [
    /\b(?:assumimos|reconhecemos|admitimos|aceitamos)\b.{0,20}\b(?:responsabilidade|culpa|negligencia)\b|\bnoss[oa]s? (?:advogad[oa]s?|departamento juridico)\b/,
  ],
};
