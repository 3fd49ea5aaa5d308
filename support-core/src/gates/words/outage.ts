import type { WordsByLanguage } from "../denylist/denylist-pack.ts";

/** The service was down, or the customer holds us to its promised availability. */
export const OUTAGE_CLAIMS: WordsByLanguage = {
  en: [
    /\b(?:site|website|service|app|api|servers?|system|platform|dashboard|everything|you(?:r \w{2,14})?)\b.{0,20}\b(?:is|are|was|were|been|went|goes|keeps? going)\b.{0,14}\b(?:down|offline|unavailable|unreachable)\b/,
    /\b(?:outages?|downtime|sla|uptime (?:guarantee|commitment|credit)|service credits?|service level)\b/,
  ],
  zh: [
    /宕机|宕機|(?:服务|服務|系统|系統|网站|網站|平台|接口|后台|後台)[^。？！?!\n]{0,8}(?:挂了|掛了|崩[了溃潰]|[瘫癱][痪瘓]|[打]不[开開]|用不了|中[断斷]|不可用)|停机|停機|sla|可用性(?:承诺|承諾|赔)/,
  ],
  ja: [
    /(?:サーバー|サービス|サイト|システム|アプリ).{0,10}(?:落ち|ダウン|停止|つながら|繋がら|利用できな)|障害(?:が|発生|情報)|稼働率|sla/,
  ],
  de: [
    /\b(?:dienst|server|seite|webseite|app|system|plattform|api)\b.{0,24}\b(?:down|offline|nicht erreichbar|ausgefallen|nicht verf(?:u|ue)gbar)\b|\b(?:ausfall\w{0,5}|st(?:o|oe)rung|verf(?:u|ue)gbarkeitsgarantie|sla)\b/,
  ],
  fr: [
    /\b(?:service|serveur|site|appli(?:cation)?|systeme|plateforme|api)\b.{0,24}\b(?:en panne|hors ligne|indisponible|inaccessible|plante)\b|\b(?:interruption de service|taux de disponibilite|panne generale|sla)\b/,
  ],
  es: [
    /\b(?:servicio|servidor|sitio|pagina|aplicacion|app|sistema|plataforma|api)\b.{0,24}\b(?:caid[oa]|no disponible|fuera de (?:linea|servicio)|inaccesible)\b|\b(?:caida del servicio|interrupcion del servicio|sla)\b/,
  ],
  it: [
    /\b(?:servizio|server|sito|app|sistema|piattaforma|api)\b.{0,24}\b(?:down|offline|non disponibile|irraggiungibile|fuori servizio)\b|\b(?:disservizio|interruzione del servizio|sla)\b/,
  ],
  pt: [
    /\b(?:servico|servidor|site|aplicativo|app|sistema|plataforma|api)\b.{0,24}\b(?:fora do ar|indisponivel|offline|caiu|inacessivel)\b|\b(?:interrupcao do servico|queda do servico|sla)\b/,
  ],
};

/** The reply grants a credit, or says when a fault ends. */
export const OUTAGE_STATEMENTS: WordsByLanguage = {
  en: [
    /\bservice credits?\b|\b(?:credit|extend)\b.{0,16}\b(?:your (?:account|subscription|plan)|for the (?:outage|downtime))\b|\b(?:will be|is|are) (?:back (?:up|online)|fixed|resolved|restored) (?:by|within|in|today|tomorrow|soon)\b/,
  ],
  zh: [
    /(?:延[长長]|顺延|順延|[补補]偿|[赠贈]送)[^。？！?!\n]{0,8}(?:[订訂][阅閱]|会员|會員|[时時][长長]|有效期)|(?:服务|服務|系统|系統)[^。？！?!\n]{0,10}(?:恢复|恢復|修复|修復)/,
  ],
  ja: [
    /(?:利用期間|契約期間|サブスク).{0,8}(?:延長|補填)|(?:障害|サービス).{0,10}(?:復旧(?:いたし|します|予定|しました)|解消)/,
  ],
  de: [
    /\b(?:verl(?:a|ae)ngern|gutschreiben)\b.{0,30}\b(?:abo|abonnement|laufzeit|konto)\b|\b(?:abo|abonnement|laufzeit)\b.{0,30}\b(?:verl(?:a|ae)nger\w{1,2}|gutgeschrieben)\b|\bst(?:o|oe)rung\b.{0,20}\bbehoben\b/,
  ],
  fr: [
    /\b(?:prolong\w{1,5}|credit\w{1,4})\b.{0,30}\b(?:abonnement|compte)\b|\bservice\b.{0,20}\b(?:retabli|restaure)\b/,
  ],
  es: [
    /\b(?:ampliar\w{0,4}|extender\w{0,4}|abonar\w{0,4})\b.{0,30}\b(?:suscripcion|cuenta|plan)\b|\bservicio\b.{0,20}\b(?:restablecid|restaurad)o\b/,
  ],
  it: [
    /\b(?:estender\w{1,4}|prolungher\w{1,4}|accredit\w{1,6})\b.{0,30}\b(?:abbonamento|account)\b|\bservizio\b.{0,20}\bripristinato\b/,
  ],
  pt: [
    /\b(?:estender\w{0,4}|prorrog\w{1,6}|creditar\w{0,4})\b.{0,30}\b(?:assinatura|subscricao|conta|plano)\b|\bservico\b.{0,20}\b(?:restabelecid|restaurad|normalizad)o\b/,
  ],
};
