import { anyOf } from "@plenvaro/contracts/text";

/** A sentence with one of these speaks of what the merchant grants: money back, a replacement, something for free. */
export const POLICY_COMMITMENT_RE = anyOf(
  /\b(?:refund|reimburs|compensat|replac(?:e|ement)|reship|exchange|discount|voucher|coupon|gift card|store credit|free (?:shipping|return|replacement|gift|item|sample|upgrade|month)|free of charge|waive|warrant|guarantee|money back|on the house|on us\b|gesture|apology)/,
  /退[款货貨钱錢费費换換还還]|[换換][货貨新]|[补補][发發偿償寄]|[赔賠]|折扣|优惠|優惠|代金券|免费|免費|包[邮郵退换換]|[赠贈]送|[质質]保|保修|差[价價]/,
  /返金|返品|交換|補償|賠償|割引|クーポン|無料|無償|代替品|保証/,
  /\b(?:(?:r(?:ü|u|ue)ck)?erstatt|ersatz|umtausch|entsch(?:ä|a|ae)dig|gutschein|gutschrift|rabatt|kostenlos|kostenfrei|gratis|garantie|kulanz|geld zur)/,
  /\b(?:rembours|remplac|[ée]chang|d[ée]dommag|indemnis|remise|r[ée]duction|bon d.achat|gratuit|garantie|geste commercial)/,
  /\b(?:reembols|devoluci|reemplaz|cambio gratuito|compensa|indemniz|descuento|cup[óo]n|vale\b|gratis|gratuit|garant[íi]a)/,
  /\b(?:rimbors|sostitu|risarc|indennizz|sconto|buono|omaggio|gratuit|gratis|garanzia)/,
  /\b(?:reembols|estorn|substitu|indeniza|compensa|desconto|cupom|cup[ãa]o|gr[áa]tis|gratuit|garantia|brinde)/,
);

/** The speaker commits the house to something. Only the English words have to stand alone. */
export const FIRST_PERSON_COMMITMENT_RE = anyOf(
  /\b(?:we\s+(?:will|can|are going to|are able to|would|have)|we\s?['’](?:ll|ve)|i\s+(?:will|can)|i['’]ll|let me|as an apology|as a gesture|as compensation|on us|free of charge)\b(?!['’]\w)/,
  /(?:我们|本店|小店)?(?:会|将|可以|为您|给您|帮您|免费)/,
  /nous\s+(?:vous\s+)?(?:all|pouv|offr|rembours)[a-zà-ÿ]*/,
  /wir\s+(?:werden|können|erstatten|bieten|schicken)/,
  /le\s+(?:reembolsaremos|daremos|enviaremos)|le ofrecemos/,
  /いたします|します|お送り|進呈/,
);

/** Digital goods are granted by more than refunds: by access, time and credits. */
export const DIGITAL_FIRST_PERSON_COMMITMENT_RE = anyOf(
  FIRST_PERSON_COMMITMENT_RE,
  /\b(?:i\s+have|i['’]ve|your (?:account|plan) (?:has|will) be(?:en)?)\b/,
  /(?:已经?|马上|立即)(?:为您|给您|帮您)?(?:开通|延长|退回|补偿|恢复)/,
  /(?:la|le|vi)\s+(?:rimborseremo|offriamo|invieremo)|(?:vamos|iremos)\s+(?:reembolsar|oferecer|enviar|estornar)/,
);
