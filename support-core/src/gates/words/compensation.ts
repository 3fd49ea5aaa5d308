import type { WordsByLanguage } from "../denylist/denylist-pack.ts";

/** Something on top is asked for, as an amends. */
export const COMPENSATION_DEMANDS: WordsByLanguage = {
  en: [
    /\bcompensat(?:e|ed|ion)\b|\b(?:make (?:this|it|things) (?:right|up to)|you owe (?:me|us)|goodwill gesture|gesture of goodwill)\b/,
    /\b(?:discount|credit|voucher|coupon|something|money off)\b.{0,24}\bfor (?:the|my|all (?:the|this)|this) (?:trouble|inconvenience|delay|wait|hassle|mistake|damage)\b/,
    /\b(?:pay|cover|reimburse)\b.{0,16}\b(?:damages?|my (?:loss(?:es)?|costs|expenses|time|repair))\b|\bpartial refund\b/,
    /\bprice reduction\b|\bwhat (?:will|can|do) you (?:give|offer) me\b|\bhalf (?:of )?(?:my|the) (?:money|price)\b/,
  ],
  zh: [
    /[赔賠](?:偿|償|付|我|钱|錢|[\d一两兩三])|[补補][偿償]|[误誤]工[费費]|精神[损損]失|(?:怎么|怎麼|如何)[赔賠补補]|给个说法|給個說法|[补補]差[价價]/,
  ],
  ja: [/賠償|補償(?!期間|対象)|弁償|慰謝料|お詫びの(?:品|クーポン)|損害/],
  de: [
    /\b(?:schadens?ersatz|entsch(?:a|ae)dig\w{1,5}|wiedergutmachung|kulanz|preisnachlass|minderung|schmerzensgeld)\b/,
    /\b(?:gutschein|rabatt|gutschrift)\b.{0,30}\bf(?:u|ue)r (?:die|den|das|meine)\b.{0,20}\b(?:m(?:u|ue)he|umst(?:a|ae)nde|[(a-z]{0,4}versp(?:a|ae)tung|[a-z]{0,4}arger|aerger|unannehmlichkeit\w{0,2})\b/,
  ],
  fr: [
    /\b(?:dedommag\w{1,6}|indemnis\w{1,6}|indemnites?|geste commercial|dommages(?: et |-)interets|prejudice)\b|\bcompens(?:er|ation)\b/,
  ],
  es: [
    /\b(?:compensaci(?:on|ones)|compens(?:ar|arme|en|enme)|indemnizaci(?:on|ones)|indemni(?:cen|zar)\w{0,2}|danos y perjuicios|resarc\w{1,8})\b/,
  ],
  it: [/\b(?:risarc\w{2,9}|indennizz\w{1,4}|compensazione|danni subiti|buono per il disagio)\b/],
  pt: [
    /\b(?:indenizac(?:ao|oes)|indemnizac(?:ao|oes)|indeniz\w{1,4}|compensac(?:ao|oes)|ressarc\w{1,7}|danos morais|perdas e danos)\b/,
  ],
};

/** The reply gives something away: money, a voucher, a free replacement. */
export const COMPENSATION_PROMISES: WordsByLanguage = {
  en: [
    /\b(?:we|i)(?:'ll| will|'ve| have|'d| would| can|'re| are|'m| am)\b.{0,40}\b(?:compensat(?:e|ed|ion)|voucher|gift card|store credit|coupon|discount|% off|free (?:replacement|gift|item|one)|replacement|replace (?:it|them|your)|reship)\b/,
    /\byou(?:'ll| will| can)? (?:get|receive|have|enjoy)\b.{0,24}\b(?:discount|voucher|gift card|coupon|credit|replacement|off|free)\b/,
    /\b(?:as|by way of) (?:an apology|compensation|a (?:goodwill )?gesture)\b|\bon the house\b|\bfree of charge\b/,
  ],
  zh: [
    /(?:我们|我們|我|这边|這邊|会|會|将|將|可以|给您|給您|为您|為您|已)[^。？！?!\n]{0,12}(?:[赔賠][偿償付]|[补補][偿償]|[补補][发發寄]|赠送|贈送|优惠券|優惠券|代金券|折扣|免费换|免費換|换新|換新)/,
  ],
  ja: [
    /(?:補償|賠償|クーポン|割引|代替品|交換品|新しい(?:商品|もの)).{0,16}(?:いたし|します|しました|お送り|進呈|差し上げ|させていただ)|無償で|無料で(?:交換|お送り)/,
  ],
  de: [
    /\b(?:wir|ich)\b.{0,60}\b(?:gutschein|gutschrift|rabatt|entsch(?:a|ae)dig\w{1,5}|ersatz(?:lieferung|artikel|ger(?:a|ae)t)?|preisnachlass|nachlass)\b|\b(?:kostenlos|kostenfrei|gratis)\b.{0,20}\b(?:ersatz|austausch|neu)/,
  ],
  fr: [
    /\b(?:nous|je)\b.{0,50}\b(?:bon d'achat|code promo|remise|reduction|dedommag\w{1,6}|indemnis\w{1,6}|geste commercial|(?:article|produit) de remplacement|remplacer|remplacerons)\b|\b(?:a titre gracieux|gratuitement)\b/,
  ],
  es: [
    /\b(?:le|les|te|vamos a|podemos|hemos)\b.{0,40}\b(?:cupon|vale|descuento|compensar\w{0,5}|compensacion|indemniz\w{1,8}|reemplazo|repuesto|reemplazar\w{0,5}|otro nuevo)\b|\bsin coste alguno\b/,
  ],
  it: [
    /\b(?:la|le|vi|ti|abbiamo|possiamo|vogliamo)\b.{0,40}\b(?:buono|sconto|coupon|risarcir\w{1,5}|risarcimento|indennizzo|sostituzione|sostituiremo|omaggio)\b|\bgratuitamente\b/,
  ],
  pt: [
    /\b(?:vamos|iremos|podemos|lhe|faremos|enviaremos)\b.{0,40}\b(?:cupom|cupao|vale|desconto|compensac\w{1,4}|indeniz\w{1,6}|substitui\w{1,5}|reposicao|outro novo|brinde)\b/,
  ],
};
