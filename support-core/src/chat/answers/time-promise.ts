import { anyOf, inOrder } from "@plenvaro/contracts/text";

// A policy may name a time: "Refunds take 5 days." What counts here is that we promise one to this customer.

const WHEN_EN = anyOf(
  /\b(?:today|tonight|tomorrow|overnight|soon|shortly|immediately|right away|asap|as soon as possible)\b/,
  /\b(?:within|in) (?:the next |about )?(?:an?|a few|\d{1,3}(?:\s?(?:-|–|to)\s?\d{1,3})?|one|two|three|five|seven|ten) (?:business |working )?(?:minute|hour|day|week|month)/,
  /\b(?:by|before|on) (?:the )?(?:end of|next|mon|tues|wednes|thurs|fri|satur|sun|noon|christmas|\d)/,
);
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
const FIRST_FUTURE_EN =
  /\b(?:i|we)(?:['’]ll| will| shall| am going to| are going to|['’](?:m|re) going to) (?:\w{1,12} )?(?:ship|send|dispatch|deliver|refund|replace|return|credit|cancel|arrange|process|fix|resolve|repair|check|look|confirm|reply|respond|answer|get back|follow up|contact|call|email|e-mail|write|update|let you know|keep you|notify|escalate|forward)/i;

const PIECE_END = /[。！？!?；;\n]/;
const TIME_REL =
  /今天|今晚|今日|明天|明早|明日|后天|本周|这周|下周|周[一二三四五六日天]|月底|马上|立刻|立即|尽快|稍后|很快|[\d一二两三四五六七八九十半]\s?个?(?:分钟|小时|钟头|天|日|工作日|周|星期|月)[之以]?[内后]/;
const PROMISE_ZH = /保证(?!金)|承诺|一定(?!程度)|肯定|必定|确保|包您|包你|绝对/;
const FIRST_FUTURE_ZH =
  /(?:我们?|我方|本店|小店|这边)(?:[^，,]{0,6})?(?:会|将|就|给您|给你|帮您|帮你|为您)|[给帮为][您你]/;
const DELIVERY_ZH = /发货|发出|寄出|寄到|送达|送到|到货|到账|退款|退回|补发|换新|配送|揽收|回复|答复|联系|处理/;
const DAY_ZH = /今天|今晚|明天|明早|后天|本周|这周|下周|周[一二三四五六日天]/;

/** The same for the other languages that support writes in: who promises, what, and when. */
const PROMISE_ELSEWHERE = anyOf(
  /\bwir (?:werden|liefern|senden|schicken|versenden|erstatten|melden uns|garantieren)\b[^.!?\n]{0,60}\b(?:heute|morgen|bald|umgehend|sofort|innerhalb|binnen|in (?:den nächsten|\d))/,
  /\bnous (?:vous )?(?:\w{2,20}rons|allons|garantissons)\b[^.!?\n]{0,60}(?:aujourd['’]hui|\bdemain|\bbientôt|\brapidement|\bdans les|\bsous \d|\bd['’]ici)/,
  /\b(?:\w{2,20}remos|vamos a|garantizamos)\b[^.!?\n]{0,60}(?:\bhoy|\bmañana|\bpronto|\ben \d|\bdentro de|\bantes de)/,
  /\b(?:\w{2,20}remo|garantiamo)\b[^.!?\n]{0,60}\b(?:oggi|domani|presto|subito|entro|in \d)/,
  /\b(?:\w{2,20}remos|vamos|garantimos)\b[^.!?\n]{0,60}(?:\bhoje|\bamanhã|\bem breve|\bem \d|\bdentro de|\baté)/,
  /(?:本日|今日|明日|明後日|今週|来週|\d\s?(?:日|時間|営業日)以内)[^。！？\n]{0,30}(?:いたします|します|お送り|お届け|発送|返金|ご連絡)/,
);

/** Whether a reply promises when something will happen. */
export function hasTimePromise(reply: string): boolean {
  if (PROMISE_EN.test(reply) || FIRST_FUTURE_EN.test(reply) || PROMISE_ELSEWHERE.test(reply)) return true;
  return reply
    .split(PIECE_END)
    .filter((piece) => TIME_REL.test(piece))
    .some(
      (piece) =>
        PROMISE_ZH.test(piece) || (FIRST_FUTURE_ZH.test(piece) && DELIVERY_ZH.test(piece) && DAY_ZH.test(piece)),
    );
}
