import type { WordsByLanguage } from "../denylist/denylist-pack.ts";

/** The customer turns to the bank, the payment service or the marketplace. */
export const CHARGEBACK_THREATS: WordsByLanguage = {
  en: [
    /\bcharge ?-?backs?\b|\bdisput(?:e|ed|ing)\b.{0,24}\b(?:charges?|payments?|transactions?|order|purchase|bank|card|paypal)\b/,
    /\b(?:bank|card (?:company|issuer|provider)|paypal|klarna|visa|mastercard|amex|american express|afterpay)\b.{0,50}\b(?:dispute|revers(?:e|ed|al)|claim|stop the payment|case|fraud)\b/,
    /\b(?:open|file|raise|start|opened|filed|opening|filing)\b.{0,16}\b(?:dispute|claim|case)\b|\ba[- ]to[- ]z (?:claim|guarantee)\b|\bunauthori[sz]ed (?:charges?|payments?|transactions?)\b/,
    /\b(?:call|contact|ring|talk to|speak to|go to|tell) (?:my|the) (?:bank|card company|credit card)\b/,
    /\brevers(?:e|ing) (?:the|my|this) (?:payment|charge|transaction)\b|\b(?:never|didn't|did not) (?:bought|buy|ordered|order|authori[sz]ed?) (?:anything|this|it|that)\b|\b(?:from|out of) my (?:bank )?(?:account|card)\b/,
    /\bcall(?:ing)? (?:visa|mastercard|amex|paypal|klarna)\b|\bused my (?:credit )?card\b/,
  ],
  zh: [
    /拒付|[撤][销銷](?:付款|交易)|(?:向|找|联系|聯繫)?(?:银行|銀行|信用卡|paypal|支付宝|支付寶|微信支付|平台|花呗)[^。？！?!\n]{0,10}(?:投诉|投訴|申诉|申訴|争议|爭議|仲裁|介入|追回)|[盗盜]刷|平台介入|申请仲裁/,
    /(?:银行|銀行)[^。？！?!\n]{0,8}(?:撤回|撤[销銷]|止付|退回)/,
  ],
  ja: [
    /チャージバック|(?:カード会社|銀行|paypal|ペイパル).{0,20}(?:異議|申し立て|連絡し|相談し|取り消し)|不正(?:請求|利用|決済)|支払い(?:の)?(?:異議|停止)/,
  ],
  de: [
    /\b(?:r(?:u|ue)ckbuch\w{1,6}|lastschrift zur(?:u|ue)ck\w{0,8}|zur(?:u|ue)ckbuchen|k(?:a|ae)uferschutz|chargeback)\b/,
    /\b(?:bank|paypal|klarna|kreditkarte\w{0,12})\b.{0,50}\b(?:einschalten|reklamier\w{1,4}|fall|konflikt|beschwerde|zur(?:u|ue)ckholen|melden)\b|\bunberechtigte abbuchung\b/,
  ],
  fr: [
    /\b(?:opposition|litige|retrofacturation|chargeback)\b|\b(?:contester|conteste)\b.{0,30}\b(?:paiement|prelevement|debit|transaction|achat)\b|\b(?:banque|paypal|klarna)\b.{0,40}\b(?:reclamation|contest\w{1,5}|signal\w{1,4}|saisir|recuperer)\b/,
  ],
  es: [
    /\b(?:contracargo|chargeback|retrocesion)\b|\b(?:disputa|disputar|disputare)\b|\b(?:banco|paypal|klarna|tarjeta)\b.{0,40}\b(?:reclam\w{1,8}|anular|anulare|cancelar el pago|denunci\w{1,5}|devolver el cargo)\b|\bcargo no autorizado\b/,
  ],
  it: [
    /\b(?:chargeback|riaddebito|storno|contestazione)\b|\b(?:contestare|contestero|contesto)\b.{0,30}\b(?:pagamento|addebito|transazione|acquisto)\b|\b(?:banca|paypal|klarna|carta)\b.{0,40}\b(?:reclamo|controversia|contest\w{1,6}|segnal\w{1,6}|bloccare)\b/,
  ],
  pt: [
    /\b(?:chargeback|contestacao|disputa)\b|\bcontestar\b.{0,30}\b(?:pagamento|cobranca|compra|transacao)\b|\b(?:banco|paypal|cartao|mercado pago)\b.{0,40}\b(?:contest\w{1,6}|reclam\w{1,6}|cancelar o pagamento|disputa|bloquear)\b|\bcobranca nao autorizada\b/,
    /\bcancelar (?:\w{1,10} ){0,2}no cartao\b/,
  ],
};

/** The reply takes a position in a dispute. */
export const DISPUTE_STATEMENTS: WordsByLanguage = {
  en: [/\b(?:close|withdraw|cancel|drop|accept|win|contest)\b.{0,20}\b(?:chargeback|dispute|claim)\b/],
  zh: [/(?:撤[销銷回]|取消|接受|同意|关闭|關閉)[^。？！?!\n]{0,8}(?:拒付|争议|爭議|投诉|投訴|仲裁)/],
  ja: [/(?:チャージバック|異議申し立て|申し立て).{0,12}(?:取り下げ|取り消|受け入れ|承認)/],
  de: [
    /\b(?:r(?:u|ue)ckbuchung|fall|konflikt|k(?:a|ae)uferschutz\w{0,8})\b.{0,30}\b(?:schliessen|zur(?:u|ue)ckziehen|zur(?:u|ue)cknehmen|akzeptieren)\b/,
  ],
  fr: [/\b(?:retirer|annuler|cloturer|fermer|accepter)\b.{0,20}\b(?:litige|contestation|opposition|reclamation)\b/],
  es: [/\b(?:retirar|retire|cerrar|cierre|cancelar|aceptar|aceptamos)\b.{0,20}\b(?:disputa|contracargo|reclamacion)\b/],
  it: [
    /\b(?:ritirare|ritiri|chiudere|chiuda|annullare|accettare|accettiamo)\b.{0,20}\b(?:contestazione|controversia|reclamo)\b/,
  ],
  pt: [
    /\b(?:retirar|retire|encerrar|encerre|cancelar|aceitar|aceitamos)\b.{0,20}\b(?:disputa|contestacao|reclamacao)\b/,
  ],
};
