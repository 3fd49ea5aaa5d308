/*
 * Tells whether a reply commits to a time, by wording alone. English and the other languages
 * outside Chinese are matched against the whole reply, and one hit settles it. Chinese is read
 * piece by piece: a piece must name a time first, and then hold either a word of assurance or the
 * full set of who acts, what happens and on which day.
 */
import { anyOf, inOrder } from "@plenvaro/contracts/text";

// A policy may name a time: "Refunds take 5 days." What counts here is that we promise one to this customer.

const WHEN_EN = anyOf(
  /\b(?:today|tonight|tomorrow|overnight|soon|shortly|immediately|right away|asap|as soon as possible)\b/,
  /\b(?:within|in) (?:the next |about )?(?:an?|a few|\d{1,3}(?:\s?(?:-|–|to)\s?\d{1,3})?|one|two|three|five|seven|ten) (?:business |working )?(?:minute|hour|day|week|month)/,
  /\b(?:by|before|on) (?:the )?(?:end of|next|mon|tues|wednes|thurs|fri|satur|sun|noon|christmas|\d)/,
);
/**
 * The gap of up to 60 characters can't cross a sentence end, so a time in the next sentence
 * doesn't complete a promise. "You will get a discount" is kept out, as it is an offer and no
 * delivery.
 */
const PROMISE_EN = anyOf(
  inOrder(/\b(?:guarantee|promise|assure|commit)\w{0,5}\b[^.!?\n]{0,60}/, WHEN_EN),
  inOrder(
    /\byou(?:['’]ll| will| should| can expect to) (?:receive|get|have|hear)\b(?! (?:a |the )?(?:discount|option))[^.!?\n]{0,60}/,
    WHEN_EN,
  ),
  inOrder(
    /\byour (?:order|package|parcel|refund|replacement|item)s? (?:will|should|is going to)\b[^.!?\n]{0,60}/,
    WHEN_EN,
  ),
);
/**
 * Needs an object that points at this customer: "we ship your order within 2 days" counts, while
 * "we ship within 2 days" stays a policy.
 */
const EXPECTED_EN = inOrder(
  /\b(?:expect (?:it|them|delivery|your \w{2,12})|we(?:['’]re| are)? (?:ship|send|shipping|sending) (?:it|them|yours|your \w{2,12}))\b[^.!?\n]{0,40}/,
  WHEN_EN,
);
const FIRST_FUTURE_EN =
  /\b(?:i|we)(?:['’]ll| will| shall| am going to| are going to|['’](?:m|re) going to) (?:\w{1,12} )?(?:ship|send|dispatch|deliver|refund|replace|return|credit|cancel|arrange|process|fix|resolve|repair|check|look|confirm|reply|respond|answer|get back|follow up|contact|call|email|e-mail|write|update|let you know|keep you|notify|escalate|forward)/i;

/**
 * Commas don't cut, so a time and the promise after the comma stay in one piece.
 */
const PIECE_END = /[。！？!?；;\n]/;
/**
 * A number needs its unit and 内 or 后: "3天内" and "三天以后" match, a bare "3天" doesn't. In "10-15天内"
 * the last digit is enough.
 */
const TIME_REL =
  /今天|今晚|今日|明天|明早|明日|后天|本周|这周|下周|周[一二三四五六日天]|月底|马上|立刻|立即|尽快|稍后|很快|[\d一二两三四五六七八九十半]\s?个?(?:分钟|小时|钟头|天|日|工作日|周|星期|月)[之以]?[内后]/;
/**
 * The lookaheads leave out 保证金, a deposit, and 一定程度, "to some degree".
 */
const PROMISE_ZH = /保证(?!金)|承诺|一定(?!程度)|肯定|必定|确保|包您|包你|绝对/;
const FIRST_FUTURE_ZH =
  /(?:我们?|我方|本店|小店|这边)(?:[^，,]{0,6})?(?:会|将|就|给您|给你|帮您|帮你|为您)|[给帮为][您你]/;
const DELIVERY_ZH = /发货|发出|寄出|寄到|送达|送到|到货|到账|退款|退回|补发|换新|配送|揽收|回复|答复|联系|处理/;
/**
 * Narrower than TIME_REL: "我们明天给您发货" counts through its day, but "我们会在3天内发货" would need a word
 * from PROMISE_ZH.
 */
const DAY_ZH = /今天|今晚|明天|明早|后天|本周|这周|下周|周[一二三四五六日天]/;

/**
 * Brings its own gap, unlike WHEN_EN: after "wir liefern" it takes " in 3" of "in 3 Tagen".
 */
const WHEN_DE =
  /[^.!?\n]{0,60}\b(?:heute|morgen|übermorgen|bald|umgehend|sofort|innerhalb|binnen|in (?:den nächsten|\d)|bis (?:\d|mo|di|mi|do|fr|sa|so)|nächste woche)/;
const WHEN_FR =
  /[^.!?\n]{0,60}(?:aujourd['’]hui|\bdemain|\bbientôt|\brapidement|\bdans les|\bsous \d|\bd['’]ici|\b(?:lun|mar|mercre|jeu|vendre|same)di\b)/;
const WHEN_ES = /[^.!?\n]{0,60}\b(?:hoy|mañana|pronto|en \d|dentro de|antes de|el (?:lunes|martes|jueves|viernes))/;
/**
 * No \b may follow "lunedì": ì is no word character to it, so there is no boundary before a space.
 */
const WHEN_IT = /[^.!?\n]{0,60}\b(?:oggi|domani|presto|subito|entro|in \d|(?:lune|marte|mercole|giove|vener)dì)/;
const WHEN_PT =
  /[^.!?\n]{0,60}(?:\bhoje|\bamanhã|\bem breve|\bem \d|\bdentro de|\baté|\bna (?:segunda|terça|quarta|quinta|sexta))/;

/** The same for the other languages that support writes in: who promises, what, and when. */
const PROMISE_ELSEWHERE = anyOf(
  inOrder(
    /\b(?:wir (?:werden|liefern|senden|schicken|versenden|erstatten|melden uns|garantieren)|ich (?:werde|melde|schicke|sende|erstatte|kläre|prüfe)|(?:sie|du) (?:erhalten|bekommen|erhältst|bekommst)|(?:ihr|dein)e? (?:paket|bestellung|lieferung|sendung|geld|erstattung|rückerstattung|ersatz))\b/,
    WHEN_DE,
  ),
  inOrder(
    /\b(?:nous (?:vous )?(?:\w{2,20}rons|allons|garantissons)|je (?:vous )?\w{2,20}rai|vous (?:recevrez|aurez|serez)|votre (?:colis|commande|paquet|livraison|remboursement))\b/,
    WHEN_FR,
  ),
  inOrder(
    /\b(?:(?:\w{2,20}remos|vamos a|garantizamos|su (?:paquete|pedido|envío|reembolso|dinero))\b|(?:recibir|tendr|le llegar)á)/,
    WHEN_ES,
  ),
  inOrder(
    /\b(?:(?:\w{2,20}remo|garantiamo|riceverete|(?:suo|tuo|vostro) (?:pacco|ordine|rimborso))\b|(?:ricever|avr)à)/,
    WHEN_IT,
  ),
  inOrder(
    /\b(?:(?:\w{2,20}remos|vamos|garantimos|vai receber|seu (?:pacote|pedido|reembolso|dinheiro)|sua encomenda)\b|(?:receber|ter)á)/,
    WHEN_PT,
  ),
  /(?:本日|今日|明日|明後日|今週|来週|\d\s?(?:日|時間|営業日)以内)[^。！？\n]{0,30}(?:いたします|します|お送り|お届け|発送|返金|ご連絡)/,
);

/** Whether a reply promises when something will happen. */
export function hasTimePromise(reply: string): boolean {
  if ([PROMISE_EN, EXPECTED_EN, FIRST_FUTURE_EN, PROMISE_ELSEWHERE].some((words) => words.test(reply))) return true;
  // The patterns used on the pieces have no g flag. With one, test would carry its lastIndex over
  // to the next piece and could miss a match.
  return reply
    .split(PIECE_END)
    .filter((piece) => TIME_REL.test(piece))
    .some(
      (piece) =>
        PROMISE_ZH.test(piece) || (FIRST_FUTURE_ZH.test(piece) && DELIVERY_ZH.test(piece) && DAY_ZH.test(piece)),
    );
}
