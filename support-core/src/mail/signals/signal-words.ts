/*
 * Holds the patterns and word lists that tell deadlines, promises, urgency, threats and the wish
 * for a person, in eight languages. Deadlines and promises are lists of separate patterns, since
 * the caller wants the matched phrase itself; the promise patterns therefore run on for a limited
 * stretch to take in what was promised, and the Latin-letter ones ignore case and spell out
 * accented variants. The three patterns built with `anyOf` only answer yes or no for the manual
 * review. They are written in lower case for folded text, so a new word with a capital letter
 * would find nothing there.
 */
import { anyOf } from "@plenvaro/contracts/text";
import { termsOf } from "../../packs/words/topic-words.ts";

// What customers say about time and about earlier promises. These read the text as written, accents or none.

export const DEADLINE_PATTERNS: readonly RegExp[] = [
  /\b(?:by|before|until|no later than) (?:the )?(?:end of (?:the |this )?(?:day|week|month)|today|tonight|tomorrow|noon|next \w{3,9}|(?:mon|tues|wednes|thurs|fri|satur|sun)day|christmas|\d{1,2}(?:st|nd|rd|th)?(?: of)? ?(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)\w{0,6}|(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)\w{0,6} \d{1,2}|\d{1,2}[./]\d{1,2})/i,
  /\bwithin (?:the next )?(?:\d{1,3}|an?|one|two|three|five|seven|ten|fourteen) (?:business |working )?(?:hours?|days?|weeks?)\b|\bdeadline\b[^.!?\n]{0,40}/i,
  /(?:今天|今晚|明天|后天|後天|本周|这周|這週|下周|周[一二三四五六日末]|星期[一二三四五六日天]|月底|\d{1,2}[月号號日](?:\d{1,2}[号號日])?)(?:之?前|以前|内|內)|[\d一二两兩三四五六七八九十]{1,3} ?个?(?:小时|小時|天|工作日|日|周|週)(?:之内|之內|以内|以內|内|內)/,
  /(?:今日|明日|明後日|今週|来週|[月火水木金土日]曜日?|\d{1,2}月\d{1,2}日|\d{1,2}日|月末)(?:まで|中)に?|\d{1,3} ?(?:時間|日|営業日|週間)以内/,
  /\bbis (?:zum |sp(?:ä|a|ae)testens )?(?:heute|morgen|(?:ü|u|ue)bermorgen|ende (?:der|des)? ?\w{3,8}|(?:mon|diens|donners|frei|sams|sonn)tag|mittwoch|weihnachten|\d{1,2}\.)|\b(?:innerhalb|binnen) (?:von |der n(?:ä|a|ae)chsten )?(?:\d{1,3}|einer|eines|zwei|drei|sieben|vierzehn) \w{3,12}/i,
  /\b(?:avant|d['’]ici|au plus tard) (?:le |la )?(?:ce soir|demain|fin (?:de|du) \w{2,8}|lundi|mardi|mercredi|jeudi|vendredi|samedi|dimanche|no(?:ë|e)l|\d{1,2})|\b(?:sous|dans (?:les|un d(?:é|e)lai de)) (?:\d{1,3}|huit|quinze) ?(?:heures?|h|jours?|semaines?)\b/i,
  /\b(?:antes del?|para el|a m(?:á|a)s tardar el?) (?:hoy|ma(?:ñ|n)ana|lunes|martes|mi(?:é|e)rcoles|jueves|viernes|s(?:á|a)bado|domingo|fin de \w{3,6}|\d{1,2})|\ben (?:un plazo de |las pr(?:ó|o)ximas )?(?:\d{1,3}|dos|tres) (?:horas|d(?:í|i)as|semanas)\b/i,
  /\bentro (?:e non oltre )?(?:il |la |le |oggi|domani|stasera|luned(?:ì|i)|marted(?:ì|i)|mercoled(?:ì|i)|gioved(?:ì|i)|venerd(?:ì|i)|sabato|domenica|\d{1,3}|fine)(?: ?\w{2,10})?/i,
  /\bat(?:é|e) (?:hoje|amanh(?:ã|a)|segunda|ter(?:ç|c)a|quarta|quinta|sexta|s(?:á|a)bado|domingo|o fim|o dia \d{1,2}|dia \d{1,2}|\d{1,2})|\b(?:em at(?:é|e)|no prazo de|dentro de) \d{1,3} (?:horas|dias|semanas)\b/i,
];

/** "You promised …": somebody of ours is said to have given their word. */
export const COMMITMENT_PATTERNS: readonly RegExp[] = [
  /\b(?:you|your (?:colleague|team|agent|website|support)|they|i was)\b[^.!?\n]{0,16}\b(?:promised?|guaranteed?|assured|told me|said (?:that )?(?:you|it|i)|agreed to|confirmed)\b[^.!?\n]{0,120}/i,
  /(?:你们?|您|客服|你们的?人|同事)[^。！？\n]{0,8}(?:答应|答應|承诺|承諾|保证|保證|说过|說過|说好|說好|同意过)[^。！？\n]{0,60}/,
  /[^。！？\n]{0,30}(?:約束(?:した|しました|され|して)|と(?:言われ|言って(?:い|た)|おっしゃ|伺い)|保証すると)[^。！？\n]{0,40}/,
  /\b(?:sie|ihr(?:e)? (?:kollege|kollegin|mitarbeiter\w{0,3}|team)|mir wurde)\b[^.!?\n]{0,24}\b(?:versprochen|zugesagt|zugesichert|garantiert|gesagt|versprach\w{0,2})\b[^.!?\n]{0,100}/i,
  /\b(?:vous|votre (?:coll(?:è|e)gue|(?:é|e)quipe|conseiller)|on) (?:m['’]|nous |me )?(?:avez|a|aviez)\b[^.!?\n]{0,16}\b(?:promis|garanti|assur(?:é|e)|dit que|confirm(?:é|e))[^.!?\n]{0,100}/i,
  /\b(?:me|nos) (?:han |hab(?:í|i)an |ha )?(?:prometi(?:eron|ó|o|do)|prometido|garantiz\w{2,6}|aseguraron|asegurado|dijeron|dijo|confirmaron)\b[^.!?\n]{0,100}/i,
  /\b(?:mi|ci) (?:avete|avevate|hanno|ha|è stato|e stato)\b[^.!?\n]{0,16}\b(?:promesso|garantito|assicurato|detto|confermato)\b[^.!?\n]{0,100}/i,
  /\b(?:voc(?:ê|e)s?|me|a equipe|o atendente)\b[^.!?\n]{0,16}\b(?:prometeram|prometeu|garantiram|garantiu|disseram|disse|confirmaram)\b[^.!?\n]{0,100}/i,
];

/**
 * A hit means little by itself. In `urgencyOf` it lifts spam and marketing from "low" to "normal",
 * and it takes a deadline beside it to reach "high": "please answer asap" stays "normal", while
 * "asap, by Friday" becomes "high". Chinese words whose simplified and traditional forms differ
 * are listed in both, such as 紧急 and 緊急. A word that several languages share, such as "urgente",
 * is repeated under each of them, so that every list can be read and changed by itself. Unlike the
 * deadline patterns, these words are only looked for, and the one that was found isn't kept.
 */
export const URGENCY_TERMS = termsOf({
  en: "urgent, asap, as soon as possible, immediately, right away, right now, emergency, time-sensitive",
  zh: "紧急, 緊急, 急需, 很急, 加急, 尽快, 盡快, 马上, 馬上, 立刻, 立即, 赶紧, 趕緊",
  ja: "至急, 急いで, 急ぎ, すぐに, 早急",
  de: "dringend, eilig, eilt, sofort, umgehend, schnellstmöglich, unverzüglich",
  fr: "urgent, urgence, immédiatement, au plus vite, dès que possible",
  es: "urgente, urgencia, inmediatamente, cuanto antes, lo antes posible, de inmediato",
  it: "urgente, urgenza, immediatamente, subito, al più presto, quanto prima",
  pt: "urgente, urgência, imediatamente, o quanto antes, o mais rápido possível",
});

/** A threat to go public, or a price for silence. They read text in the form of `foldText`. */
export const PUBLIC_EXPOSURE = anyOf(
  /\b(?:journalists?|reporters?|the (?:press|media|news)|go(?:ing)? (?:public|viral)|expose you|post (?:this|it|them|everything|about (?:this|you)) (?:on|all over|everywhere)|influencer)\b/,
  /\b(?:bad|negative|one[- ]star|1[- ]star) reviews? (?:unless|if you|until)\b|\bunless you\b.{0,40}\breviews?\b/,
  /曝光|记者|記者|媒体|媒體|发到(?:网上|小红书|微博|抖音)|發到網上|不然(?:就|我)?(?:给|給)?差评/,
  /マスコミ|記者|拡散|晒す|晒し|snsに(?:投稿|上げ|書)/,
  /\b(?:presse|journalist\w{0,3}|(?:ö|o|oe)ffentlich machen|schlechte bewertung,? (?:wenn|falls|es sei denn))\b/,
  /\b(?:journalistes?|la presse|les medias|rendre public|mauvais avis (?:si|sauf))\b/,
  /\b(?:periodistas?|la prensa|los medios|hacerlo publico|publicar(?:e|lo) en redes)\b/,
  /\b(?:giornalist[ai]|la stampa|striscia la notizia|le iene|rendere pubblico)\b/,
  /\b(?:jornalistas?|a imprensa|a midia|tornar publico|expor nas redes)\b/,
);

/** Somebody may hurt themselves or others. */
export const VIOLENCE = anyOf(
  /\b(?:kill (?:myself|you|him|her|them)|suicid\w{1,3}|end my life|hurt (?:you|you all)|bomb|i know where you)\b/,
  /自杀|自殺|不想活|杀了?你|殺了?你|弄死|炸[弹彈]|砍死/,
  /死にたい|殺す|殺して|爆破/,
  /\b(?:umbringen|selbstmord|suizid\w{0,3}|bombe)\b|\b(?:me|vous) (?:suicider|tuer)\b|\bsuicid(?:arme|io)\b|\b(?:matarme|matarte|matarlos)\b|\b(?:uccidermi|ammazzarmi|vi ammazzo)\b|\b(?:me matar|vou matar)\b/,
);

/**
 * A customer asks for a human being, which is enough by itself to hand the message over. In
 * English "manager" or "agent" counts only after a verb of contact: "talk to a real person"
 * matches through "talk", "to", "a ", "real " and "person", whereas "your agent was kind" does
 * not. "Real person" needs no verb. Each optional word brings its own trailing space, so leaving
 * it out leaves no double space to match. The Chinese and Japanese lines have no `\b`, because it
 * knows only ASCII word characters and finds no boundary between two of theirs.
 */
export const PERSON_WANTED = anyOf(
  /\b(?:speak|talk|chat|connect me) (?:to|with) (?:an? |the |your )?(?:real |actual |live )?(?:human|person|manager|supervisor|agent|representative|someone)\b|\b(?:real|actual) (?:human|person)\b|\bstop (?:sending )?(?:these )?(?:bots?|automated)\b/,
  /转人工|轉人工|人工客服|找真人|真人客服|(?:叫|找|让|讓)你们?(?:经理|經理|领导|領導|负责人|老板)/,
  /担当者(?:と|に)|オペレーター(?:と|に)|人間と話|責任者(?:を|と)/,
  /\b(?:mit einem (?:menschen|mitarbeiter|echten menschen)|echter mensch|vorgesetzten?|gesch(?:a|ae)ftsf(?:u|ue)hr\w{2,4})\b/,
  /\b(?:parler a (?:un humain|quelqu'un|un conseiller|un responsable|une vraie personne))\b/,
  /\bhablar con (?:una persona|alguien|un agente|un humano|un responsable|el encargado)\b/,
  /\bparlare con (?:una persona|qualcuno|un operatore|un responsabile)\b/,
  /\bfalar com (?:uma pessoa|alguem|um atendente|um humano|o gerente|um responsavel)\b/,
);
