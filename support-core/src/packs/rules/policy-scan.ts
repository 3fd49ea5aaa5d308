/*
 * Looks through a statement for two things: words about a shop's policies, and phrases that commit
 * the shop to something, such as a deadline or a discount. Both patterns cover several languages.
 * The scan runs over the raw text and its normalized form, and gathers the results of both in one
 * verdict.
 */
import { anyOf, normalizedTextOf } from "@plenvaro/contracts/text";

/** What a shop has rules about. */
const POLICY_SENSITIVE_RE = anyOf(
  /\b(?:refund|return polic|returns?\b(?! to (?:its|the)\b)|exchange|warrant|guarantee|compensat|chargeback|cancell?ation|free shipping|shipping (?:cost|fee)|price match|discount|coupon|customs dut|privacy|personal data|terms of (?:service|sale))/,
  /退款|退货|退换|换货|保修|质保|三包|赔偿|补偿|补发|包邮|运费|折扣|优惠|价保|关税|取消订单|隐私|个人信息/,
  /返金|返品|交換対応|保証|補償|賠償|送料|割引|関税|キャンセル料|個人情報/,
  /\b(?:rückerstatt|erstattung|rückgabe|rücksend|widerruf|umtausch|garantie|gewährleistung|entschädig|versandkosten|rabatt|zollgebühr|datenschutz)/,
  /\b(?:rembours|retours? (?:gratuit|sous|accept)|garantie|dédommag|frais de port|livraison gratuite|réduction|remise|droits de douane|données personnelles)|échanger?\b/,
  /\b(?:reembols|devoluci[oó]n|garant[ií]a|indemniz|compensaci[oó]n|gastos de env[ií]o|env[ií]o gratis|descuento|aduana|datos personales)/,
  /\b(?:rimbors|politica di reso|resi? gratuit|garanzia|risarciment|indennizz|spese di spedizione|spedizione gratuita|sconto|dazi|dati personali)/,
  /\b(?:reembols|devoluç|devoluc|garantia|indeniza|indemniza|compensaç|frete gr[aá]tis|portes gr[aá]tis|desconto|alf[aâ]ndeg|dados pessoais)/,
);

/**
 * Matches "3 to 5 business days" as well as the "30-day" of "30-day warranty". Other patterns
 * build on its `source` alone, so a flag set here would have no effect there.
 */
const DURATION =
  /\d{1,3}(?:\s?(?:-|–|to|bis|à|a)\s?\d{1,3})?[\s-]?(?:(?:business|working|calendar)\s)?(?:hours?|days?|weeks?|months?|years?|stunden|tagen?|wochen|monaten?|jahren?|heures|jours|semaines|mois|ans?|horas|d[ií]as|semanas|meses|años|ore|giorni|settimane|mesi|anni|anos)\b/;

/** What a customer could hold the shop to. */
const POLICY_COMMITMENT_RE = anyOf(
  new RegExp(
    String.raw`\b(?:within|in|binnen|innerhalb(?:\s?von)?|sous|dans|en|dentro de|hasta|entro|em até|até)\s${DURATION.source}`,
  ),
  new RegExp(
    String.raw`\b${DURATION.source}\s(?:warranty|guarantee|returns?|refunds?|garantie|garantía|garanzia|garantia)`,
  ),
  /\d{1,3}(?:[.,]\d{1,2})?\s?(?:%|percent\b)\s?(?:off|discount|refund|rabatt|de réduction|de descuento|di sconto|de desconto|退款|优惠|折扣|返现|割引|オフ|返金)/,
  /\b(?:full refund|money[\s-]back|free (?:shipping|returns?|replacements?|repairs?)|lifetime (?:warranty|guarantee)|no questions asked)\b/,
  /\b(?:volle rückerstattung|kostenlose[rn]? (?:versand|rückversand|rücksendung|ersatz|reparatur)|versandkostenfrei|lebenslange garantie)/,
  /\b(?:remboursement intégral|(?:livraison|retours?|réparation) gratuite?s?|garantie à vie)/,
  /\b(?:reembolso (?:completo|total)|(?:env[ií]o|devoluci[oó]n|reparaci[oó]n) grat(?:is|uit[oa])|garant[ií]a de por vida)/,
  /\b(?:rimborso (?:completo|totale)|(?:spedizione|reso|riparazione) gratuit[oa]|garanzia a vita)/,
  /\b(?:reembolso (?:total|integral)|(?:frete|envio|devolução|conserto) gr[aá]tis|garantia vital[ií]cia)/,
  /(?<![\d一二两三四五六七八九十])[\d一二两三四五六七八九十半]{1,3}\s?个?(?:小时|工作日|天|日|周|月|年)(?:(?:之|以)?内(?:无理由)?(?:包?退[货款]?|包?换货?|发货|送达|到账|补发)?|无理由(?:退[货款]?|换货)?|包?退[货款]|包?换货|保修|质保|发货|送达|到货|到账)/,
  /(?:保修|质保)\s?[\d一二两三四五六七八九十半]{1,3}\s?个?[月年]/,
  /全额退款?|无理由退[货换]?|包邮|包退包?换?|终身(?:保修|质保)|免费(?:退换?货?|换新|补发|维修|寄回)|假一赔[一二三四五六七八九十\d]{1,3}|[\d一二三四五六七八九]{1,3}折/,
  /(?<!\d)\d{1,3}\s?(?:時間|営業日|日|週間|か月|ヶ月|年)(?:以内|間?の?(?:返品|返金|交換|保証))|全額返金|送料無料|無料(?:交換|修理|返品)|永久保証/,
);

/**
 * A text can be sensitive without any commitment: "Is there a refund?" names a policy and promises
 * nothing.
 */
export interface PolicyScan {
  policy_sensitive: boolean;
  /** The phrases that promise something, as they are written. */
  commitments: string[];
}

/** Whether a statement touches the shop's policies, and what it promises. */
export function scanPolicySensitiveText(text: string): PolicyScan {
  // A set, since a phrase that reads the same in both forms would otherwise be listed twice. One
  // that normalizing changes can still appear in both spellings.
  const commitments = new Set<string>();
  let isSensitive = false;
  for (const form of [text, normalizedTextOf(text)]) {
    isSensitive ||= POLICY_SENSITIVE_RE.test(form);
    // The copy gets its own flags: `matchAll` throws without "g", and "i" finds "Within 30 Days"
    // though the patterns are in lower case.
    for (const [phrase] of form.matchAll(new RegExp(POLICY_COMMITMENT_RE, "gi"))) commitments.add(phrase.trim());
  }
  // An empty phrase would count in `size` below and make a harmless text sensitive.
  commitments.delete("");
  // A promise suffices by itself. "We reply within 30 days" has no policy word, yet "within 30
  // days" makes it sensitive.
  return { policy_sensitive: isSensitive || commitments.size > 0, commitments: [...commitments] };
}
