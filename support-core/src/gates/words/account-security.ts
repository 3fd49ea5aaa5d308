import type { WordsByLanguage } from "../denylist/denylist-pack.ts";

/** Somebody else may be in the account, or its data got out. */
export const SECURITY_REPORTS: WordsByLanguage = {
  en: [
    /\b(?:hack(?:ed|er|ers|ing)|compromised|data (?:breach|leak)|identity theft|phish(?:ed|ing)|(?:suspicious|unauthori[sz]ed|unknown|strange) (?:login|log-in|sign-in|access|activity|device)s?)\b/,
    /\b(?:some(?:one|body)(?: else)?|stranger)\b.{0,24}\b(?:logged|log(?:s|ging)? in|access(?:ed|ing)?|us(?:ed|ing)|changed|got into|took over|in my account)\b|\b(?:account|password|api key|card details)\b.{0,16}\b(?:stolen|leaked|exposed)\b|\bwasn't me\b/,
  ],
  zh: [
    /[盗盜][号號用]|[账帳賬][号號户戶][^。？！?!\n]{0,8}(?:被[盗盜]|[异異]常|被人|泄露|洩露)|(?:密[码碼]|信息|[数數]据|[资資]料|密[钥鑰])[^。？！?!\n]{0,6}(?:泄露|洩露|被[盗盜]|被改)|[异異]地登[录錄]|不是我本人|黑客|[骇駭]客|[钓釣][鱼魚]/,
  ],
  ja: [
    /不正(?:アクセス|ログイン)|乗っ取|ハッキング|ハッカー|情報(?:漏洩|漏えい|流出)|パスワード.{0,8}(?:漏れ|流出|勝手に)|身に覚えのない|心当たりのない|フィッシング/,
  ],
  de: [
    /\b(?:gehackt|hacker\w{0,7}|datenleck|datenpanne|phishing|identit(?:a|ae)tsdiebstahl|(?:verd(?:a|ae)chtige|unbekannte|fremde)\w? (?:anmeldung|login|zugriff|ger(?:a|ae)t))\w{0,2}\b|\b(?:jemand|fremde\w?)\b.{0,30}\b(?:eingeloggt|angemeldet|zugriff|mein (?:konto|account))\b|\bpasswort\b.{0,20}\b(?:gestohlen|geleakt|ge(?:a|ae)ndert ohne)\b/,
  ],
  fr: [
    /\b(?:pirat(?:e|ee|age)|hack(?:e|ee|er)|fuite de donnees|hameconnage|phishing|usurpation|connexion (?:suspecte|inconnue|inhabituelle))\b|\bquelqu'un\b.{0,30}\b(?:connecte|acces|utilise|mon compte)\b|\bmot de passe\b.{0,20}\b(?:vole|change sans)\b/,
  ],
  es: [
    /\b(?:hacke\w{2,5}|pirate\w{2,4}|filtracion de datos|phishing|robo de identidad|suplantacion|(?:inicio de sesion|acceso) (?:sospechoso|no autorizado|desconocido))\b|\balguien\b.{0,30}\b(?:entro|accedio|ha entrado|esta usando|mi cuenta)\b|\bcontrasena\b.{0,20}\b(?:robada|robaron|filtrada)\b/,
  ],
  it: [
    /\b(?:hacker\w{0,4}|hackerat\w|violat\w|violazione (?:dei )?dati|phishing|furto d'identita|accesso (?:sospetto|non autorizzato|sconosciuto))\b|\bqualcuno\b.{0,30}\b(?:entrato|accesso|usando|mio account)\b|\bpassword\b.{0,20}\b(?:rubata|sottratta)\b/,
  ],
  pt: [
    /\b(?:hacke\w{2,5}|invadi(?:da|do|ram)|vazamento de dados|fuga de dados|phishing|roubo de identidade|(?:login|acesso) (?:suspeito|nao autorizado|desconhecido))\b|\balguem\b.{0,30}\b(?:entrou|acessou|acedeu|usando|minha conta)\b|\bsenha\b.{0,20}\b(?:roubada|roubaram|vazou)\b/,
  ],
};

/** The reply says what happened to an account, or that it is safe. */
export const SECURITY_STATEMENTS: WordsByLanguage = {
  en: [
    /\b(?:your )?(?:account|data|password)\b.{0,16}\b(?:is|are|was|were|has been|have been)\b.{0,12}\b(?:safe|secure|secured|compromised|breached|hacked|restored|not affected|unaffected)\b|\b(?:we|i)(?:'ve| have)\b.{0,16}\b(?:reset|unlocked|secured|restored)\b.{0,16}\b(?:password|account)\b/,
  ],
  zh: [
    /[账帳賬][号號户戶][^。？！?!\n]{0,8}(?:是安全的|很安全|未受影响|未受影響|已恢复|已恢復|已解[锁鎖]|被盗|被盜)|已(?:为您|為您)?重置[^。？！?!\n]{0,4}密[码碼]/,
  ],
  ja: [
    /アカウント.{0,10}(?:安全です|影響(?:は)?(?:あり|ござい)ません|復旧|復元)|パスワード(?:を)?.{0,6}リセット(?:いたし|しました)/,
  ],
  de: [
    /\b(?:konto|daten|passwort)\b.{0,20}\b(?:sicher|nicht betroffen|kompromittiert|wiederhergestellt|zur(?:u|ue)ckgesetzt)\b/,
  ],
  fr: [
    /\b(?:compte|donnees|mot de passe)\b.{0,20}\b(?:en securite|securisee?s?|compromise?s?|retabli|reinitialise|pas (?:ete )?(?:touche|affecte)\w{0,2})\b/,
  ],
  es: [
    /\b(?:cuenta|datos|contrasena)\b.{0,20}\b(?:segur[oa]s?|a salvo|comprometid[oa]s?|restablecid[oa]|recuperad[oa]|no (?:se )?(?:ha|han) visto)\b/,
  ],
  it: [
    /\b(?:account|dati|password)\b.{0,20}\b(?:al sicuro|sicur[oai]|compromess[oai]|ripristinat[oa]|reimpostat[oa])\b/,
  ],
  pt: [
    /\b(?:conta|dados|senha)\b.{0,20}\b(?:segur[oa]s?|a salvo|comprometid[oa]s?|restaurad[oa]|recuperad[oa]|redefinid[oa])\b/,
  ],
};
