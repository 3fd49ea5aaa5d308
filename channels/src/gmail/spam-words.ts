/**
 * Holds the word patterns behind the spam rules; none has the g flag, so repeated tests keep no
 * position.
 */
export const NOREPLY_SENDER =
  /(?:^|[<._+-])(?:no[-_.]?reply|do[-_.]?not[-_.]?reply|mailer-daemon|postmaster|bounces?|notifications?|notify|alerts?|newsletters?)(?:[+._-][\w.+-]{0,64})?@/i;

/**
 * The Chinese words stand outside the \b group, because \b knows only ASCII word characters and
 * would fail between Chinese ones.
 */
export const CREATOR_WORDS =
  /\b(?:collab(?:s|orat(?:e|ion|ions))?|partnership|sponsor(?:ed|ship)?|influencer|creator|ambassador|ugc|media kit|rate card|unboxing|youtuber?|tiktok)\b|红人|达人|博主|合作|测评|开箱|带货/i;

export const CUSTOMER_WORDS =
  /\b(?:orders?|refund|returns?|exchange|shipping|shipment|delivery|tracking|package|parcel|warranty|broken|damaged|defective|replacement|wholesale|quot(?:e|ation)|moq|in stock)\b|订单|退款|退货|换货|发货|物流|快递|保修|售后|坏了|询价|报价|批发/i;

export const JUNK_WORDS =
  /\b(?:seo|backlinks?|guest posts?|casino|lottery|jackpot|viagra|crypto|bitcoin|forex|loans?|inheritance|you(?:['’]ve| have)? won|claim your|verify your account|act now|buy followers|web design services)\b|中奖|代开|贷款|博彩|彩票|刷单|刷粉|日赚/i;
