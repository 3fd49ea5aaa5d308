/*
 * Spots, in eight languages, what a reply asserts about an order: an action already done, the
 * topic of shipping and tracking, and strings shaped like a tracking number. The first two join
 * one or more alternatives per language, and a hit in one language is enough. "we have shipped
 * your order" matches, while "we will ship your order" does not, because the verb must be in its
 * finished form. The token pattern carries the g flag, so repeated `test` or `exec` calls on it
 * resume from its shared `lastIndex`; `matchAll` starts from a copy and leaves it alone.
 */
import { anyOf } from "@plenvaro/contracts/text";

/** The reply says that something was done to an order. They read text in the form of `foldText`. */
export const COMPLETED_ACTION_RE = anyOf(
  /\b(?:we|i)(?:'ve| have)? (?:just |already |now |successfully )?(?:shipped|dispatched|sent(?: out)?|refunded|cancell?ed|replaced|reshipped|processed|updated|changed|approved|issued|credited|posted|placed|expedited|upgraded)\b.{0,30}\b(?:order|package|parcel|item|refund|replacement|address|payment|return|subscription|shipment|account|plan)\b/,
  /\byour (?:order|package|parcel|item|refund|replacement|return|shipment|subscription)\b.{0,16}\b(?:has|have|was|were|is)(?: been)?(?: just| already| now)? (?:shipped|dispatched|sent|refunded|cancell?ed|replaced|processed|updated|approved|issued|delivered|on its way|out for delivery)\b/,
  /(?:已经?|刚刚?|剛剛?|成功)(?:为您|為您|给您|給您|帮您|幫您)?[^。？！?!\n]{0,8}(?:发货|發貨|发出|發出|寄出|退款|取消|补发|補發|换货|換貨|修改|更新|处理完|處理完|办理|辦理|签收|簽收|到账|到賬)/,
  /(?:発送|出荷|返金|キャンセル|交換|変更|手配|手続き|処理|更新)(?:を|は|が)?(?:すでに|既に)?(?:いたしました|しました|済み|完了|致しました)/,
  /\b(?:wir|ich) (?:haben|habe)\b.{0,60}\b(?:versendet|verschickt|versandt|erstattet|storniert|ausgetauscht|ge(?:a|ae)ndert|bearbeitet|veranlasst|(?:u|ue)berwiesen|losgeschickt)\b/,
  /\bihre? (?:bestellung|paket|sendung|erstattung|lieferung|artikel)\b.{0,24}\b(?:wurde|ist|wird)\b.{0,20}\b(?:versendet|verschickt|versandt|erstattet|storniert|unterwegs|bearbeitet|zugestellt)\b/,
  /\b(?:nous avons|j'ai)\b.{0,20}\b(?:expedi|envoy|rembours|annul|remplac|modifi|trait|valid)[a-z]{1,4}\b|\bvotre (?:commande|colis|remboursement|article)\b.{0,16}\b(?:a ete|est)\b.{0,12}\b(?:expedi|envoy|rembours|annul|trait|livr|en route)/,
  /\b(?:hemos|he)\b.{0,12}\b(?:enviado|despachado|reembolsado|cancelado|reemplazado|cambiado|procesado|actualizado|tramitado)\b|\bsu (?:pedido|paquete|reembolso|articulo)\b.{0,16}\b(?:ha sido|fue|esta)\b.{0,12}\b(?:enviado|despachado|reembolsado|cancelado|procesado|entregado|en camino)\b/,
  /\b(?:abbiamo|ho)\b.{0,12}\b(?:spedito|inviato|rimborsato|annullato|sostituito|modificato|elaborato|aggiornato)\b|\b(?:il suo|il tuo) (?:ordine|pacco|rimborso|articolo)\b.{0,16}\b(?:e stato|e)\b.{0,12}\b(?:spedito|inviato|rimborsato|annullato|consegnato|in viaggio)\b/,
  /\b(?:ja|ontem|hoje) (?:enviamos|despachamos|reembolsamos|cancelamos|substituimos|alteramos|processamos|estornamos)\b|\b(?:enviamos|despachamos|reembolsamos|cancelamos|substituimos|alteramos|processamos|estornamos) (?:o |a )?(?:seu|sua)\b|\b(?:seu|sua|o seu|a sua) (?:pedido|encomenda|pacote|reembolso|compra)\b.{0,16}\b(?:foi|esta)\b.{0,12}\b(?:enviad|despachad|reembolsad|cancelad|processad|entregue|a caminho)/,
);

/**
 * Shows the topic only, not that a number is present: in "your tracking number is 1234567890" this
 * hits "tracking", and `TRACKING_TOKEN_RE` finds the ten digits. Latin words stand between `\b`,
 * so "soundtrack" does not count as "track". The Chinese and Japanese lines must go without it,
 * since `\b` sees no word characters in those scripts and would fail inside a running sentence.
 */
export const TRACKING_VOCAB_RE = anyOf(
  /\b(?:track(?:ing|ed)?|waybill|shipment (?:number|no|id)|consignment|carrier|courier|ups|fedex|dhl|usps|dpd|gls|evri|royal mail|hermes|colissimo|chronopost|correos|seur|brt|ctt|correios)\b/,
  /物流|快递|快遞|运单|運單|单号|單號|追踪|追蹤|跟踪号|顺丰|順豐|圆通|中通|申通|韵达|邮政|郵政/,
  /追跡|伝票番号|お問い合わせ番号|送り状|ヤマト|佐川|日本郵便/,
  /\b(?:sendungsnummer|sendungsverfolgung|paketnummer|numero de (?:suivi|colis|seguimiento|rastreo|rastreamento)|suivi|seguimiento|rastre(?:io|o|amento)|tracciamento|spedizione numero|codice di spedizione)\b/,
);

/** As carriers write them: 9 signs or more, most of them digits. A date, a phone number or an amount has other marks in it. */
export const TRACKING_TOKEN_RE = /(?<![\w@.#/-])(?=[a-z\d]*\d{5})[a-z]{0,4}\d[a-z\d]{7,33}(?![\w@-])/g;
