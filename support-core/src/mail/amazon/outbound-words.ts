import { anyOf, AMOUNT, inOrder } from "@plenvaro/contracts/text";

// What Amazon forbids in a message to a buyer. These read the text as it will be sent, since the finding is quoted.

export const SCHEME_URL_RE = /\b[a-z][a-z\d+.-]{1,15}:\/\/[^\s<>"'()（），。]{1,2000}/gi;
/** The second group is the host. An address's own domain stands behind its "@". */
export const BARE_DOMAIN_RE =
  /(^|[^\w@./-])((?:[a-z\d][a-z\d-]{0,62}\.){1,8}[a-z]{2,24})(?![\w@-])((?:\/[^\s<>"']{0,200})?)/gi;

export const EMOJI_RE = /\p{Emoji_Presentation}|\p{Extended_Pictographic}\ufe0f|[☹☺♥❤]/u;

export const GIF_RES: readonly RegExp[] = [/\bimage\/gif\b/i, /\.gif\b/i, /\bgifs?\b/i, /动图|動圖/];

export const PHONE_RES: readonly RegExp[] = [
  /(?<![\w+])(?:\+|00)\d{1,3}(?:[\s().-]{0,3}\d){7,12}(?!\d)/,
  /(?<![\d-])\(?\d{3}\)?[\s.-]{1,2}\d{3}[\s.-]\d{4}(?![\d-])/,
  /(?<!\d)1[3-9]\d(?:[\s-]?\d{4}){2}(?!\d)/,
  /(?<![\d-])0\d{2,4}[\s/-]\d{5,8}(?![\d-])/,
  /(?<![\d-])0\d(?:[\s.-]\d{2}){4}(?![\d-])/,
  /(?:\b(?:tel|phone|call (?:us|me)|ring us|whatsapp|hotline|mobile|rufen sie uns|appelez|ll[áa]m[ea]nos|chiam(?:i|ate)ci|ligue|telefon|t[ée]l[ée]phone|tel[ée]fono|telefone)|电话|電話|手机|热线)[^\d\n]{0,20}\d(?:[\s()./-]{0,2}\d){5,14}/i,
];

export const EMAIL_RE = /[\w.+%-]{1,64}@(?:[a-z\d-]{1,63}\.){1,8}[a-z]{2,24}/gi;

export interface LabelledPattern {
  /** For people. */
  label: string;
  re: RegExp;
}

export const MARKETING_RES: readonly LabelledPattern[] = [
  {
    label: "优惠与折扣",
    re: anyOf(
      /\b(?:coupon|promo(?:tion(?:al)?)? ?codes?|discount codes?|vouchers?|special offers?|limited[- ]time|on sale|\d{1,2} ?% (?:off|discount)|use (?:the )?code\b|(?:get|receive|enjoy) (?:an? )?(?:\w{1,12} )?discount)/,
      /优惠[券码]|折扣码?|促销|满减|[\d一二三四五六七八九]折/,
      /クーポン|割引|セール(?:中|開催)|\d{1,2} ?% ?(?:オフ|引き)/,
      /\b(?:gutschein(?:code)?|rabatt(?:code)?|sonderangebot|code promo|bon d['’]achat|r[ée]duction de|cup[óo]n|descuento|c[óo]digo promocional|oferta especial|sconto|offerta speciale|cupom|desconto)\b/,
    ),
  },
  {
    label: "引导购买其他商品",
    re: anyOf(
      /\b(?:you (?:may|might) also like|check out (?:our|the) (?:other|new|latest|full)|our (?:other|new|latest) (?:products?|collection|items|arrivals)|buy (?:more|another|two)|upgrade to our|next purchase|you (?:may|might) also be interested|have a look at our (?:other|new|latest))\b/,
      /(?:看看|了解|选购|推荐)[^。！？\n]{0,8}(?:其他|新款|新品)|新品上[市架]|下次购买|再次购买/,
      /(?:他の|新)商品(?:も|を)(?:ご覧|チェック|おすすめ)|次回のご(?:購入|注文)/,
      /\b(?:unsere (?:anderen|neuen|weiteren) (?:produkte|artikel)|n[äa]chste[rn]? (?:einkauf|bestellung)|schauen sie sich auch|nos (?:autres|nouveaux) (?:produits|articles)|prochain achat|prochaine commande|nuestros (?:otros|nuevos) productos|pr[óo]xim[ao] (?:compra|pedido)|i nostri (?:altri|nuovi) prodotti|prossimo (?:acquisto|ordine)|nossos (?:outros|novos) produtos)\b/,
    ),
  },
  {
    label: "关注或订阅",
    re: anyOf(
      /\b(?:follow us|like us on|subscribe to|join our (?:newsletter|mailing list|group|community|vip)|sign up for|visit our (?:website|store|shop|site)|our (?:official )?(?:website|instagram|facebook|tiktok))\b/,
      /关注我们|加(?:我们)?微信|公众号|订阅|官网|扫码/,
      /フォロー(?:して|お願い)|メルマガ|公式(?:サイト|line)/,
      /\b(?:folgen sie uns|newsletter abonnieren|unsere (?:webseite|website)|suivez-nous|notre site|abonnez-vous|s[íi]ganos|nuestra (?:web|p[áa]gina)|suscr[íi]base|seguiteci|il nostro sito|iscriviti|siga-nos|nosso site|inscreva-se)\b/,
    ),
  },
];

/** What buyers write about a product. "After we review the photos" is none. */
const REVIEW =
  /\b(?:(?:your|the|that|this|product|customer|amazon|negative|positive|bad) (?:\w{1,5}[- ]star )?(?:reviews?|ratings?|feedback)\b(?! of\b)|bewertung(?:en)?\b|rezension(?:en)?\b|(?:votre|vos|un|cet) (?:avis|commentaires?)\b|rese[ñn]as?\b|valoraci[óo]n(?:es)?\b|recension[ei]\b|avalia[çc](?:[ãa]o|[õo]es)\b)/;
const REVIEW_CJK = /评价|评论|好评|差评|評價|評論|レビュー|評価/;
const CHANGE =
  /(?<!\w)(?:remov(?:e|ing)|delet(?:e|ing)|chang(?:e|ing)|updat(?:e|ing)|revis(?:e|ing)|edit(?:ing)?|take down|withdraw|l[öo]schen|[äa]ndern|entfernen|supprimer|modifier|retirer|eliminar|borrar|quitar|retirar|modificar|rimuovere|modificare|eliminare|remover|apagar|alterar)\b/;
const REWARD =
  /\b(?:refund|gift|gift card|free \w{3,12}|reward|cash ?back|compensation|erstattung|geschenk|remboursement|cadeau|reembolso|regalo|rimborso|presente)\b/;

export const REVIEW_MANIPULATION_RES: readonly LabelledPattern[] = [
  {
    label: "索要好评",
    re: anyOf(
      /\b(?:positive|good|great|nice|kind) (?:reviews?|ratings?|feedback)\b|\b(?:leave|write|post|give) (?:us |me )?(?:an? )?(?:\w{3,10} )?(?:review|rating|feedback)\b|\brate us\b/,
      /\b(?:positive|gute|tolle) (?:bewertung|rezension)|\b(?:avis|commentaire) positif|\b(?:rese[ñn]a|valoraci[óo]n) positiva|\brecensione positiva|\bavalia[çc][ãa]o positiva/,
      /\b(?:5|five)[- ]stars?\b|\b(?:5|f[üu]nf)[- ]sterne\b|\b(?:5|cinq) [ée]toiles\b|\b(?:5|cinco) estrellas\b|\b5 stelle\b|\b(?:5|cinco) estrelas\b/,
      /(?:给|留|求|打)[^。！？\n]{0,6}(?:好评|五星|5 ?星)|五星好评|レビュー(?:を|の)?(?:書いて|投稿|お願い|ご協力)|(?:高評価|良い(?:レビュー|評価)|星(?:5|五)つ?)/,
    ),
  },
  {
    label: "要求修改或删除评价",
    re: anyOf(
      inOrder(CHANGE, /.{0,12}/, REVIEW),
      inOrder(REVIEW, /[^.,;!?]{0,12}/, /(?<!\w)(?:l[öo]schen|entfernen|[äa]ndern|anpassen|removed|deleted|changed)\b/),
      inOrder(/(?:删除?|修改|更改|撤[销回]|改一?下)[^。！？\n]{0,8}/, REVIEW_CJK),
      inOrder(REVIEW_CJK, /[^。！？\n]{0,8}(?:删除|删掉|修改|改成|撤回|を(?:削除|変更|修正))/),
    ),
  },
  {
    label: "用好处换评价",
    re: anyOf(
      inOrder(
        REWARD,
        /.{0,40}\b(?:for|in (?:exchange|return)|after|if you|f[üu]r|wenn|contre|en [ée]change|a cambio|por|in cambio|em troca)\b.{0,16}/,
        REVIEW,
      ),
      inOrder(REVIEW, /[^.,;!?]{0,30}/, anyOf(REWARD, AMOUNT)),
      /(?:返现|红包|礼品|补偿)[^。！？\n]{0,12}(?:评价|好评|评论)|(?:评价|好评|评论)[^。！？\n]{0,10}(?:返现|红包|送|赠)|レビュー.{0,12}(?:プレゼント|特典|返金)/,
    ),
  },
];

export const CENTERED_RES: readonly RegExp[] = [
  /text-align\s{0,5}:\s{0,5}(?:center|right|justify)/i,
  /\balign\s{0,5}=\s{0,5}["']?(?:center|right)/i,
  /<center\b/i,
];

export const FONT_SIZE_RES: readonly RegExp[] = [
  /font-size\s{0,5}:\s{0,5}([^;"'}<>]{1,40})/gi,
  /<font\b[^<>]{0,200}\bsize\s{0,5}=\s{0,5}["']?([^\s"'<>]{1,10})/gi,
];
