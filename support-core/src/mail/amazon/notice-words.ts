import { anyOf } from "@plenvaro/contracts/text";

// How Amazon's own notices begin or what only they say. They read text in the form of `foldText`.

/** "confirmed" rows were taken from notices as they arrived, the others from how the same notice should read. */
export interface NoticeRow {
  re: RegExp;
  evidence: "confirmed" | "unconfirmed";
}

export type ClaimType = "return_request" | "a_to_z_claim" | "chargeback_notice";

export const AMAZON_OPT_OUT_FINGERPRINTS: readonly NoticeRow[] = [
  {
    re: /\b(?:buyer|customer|recipient)\b.{0,30}\b(?:has )?opted out (?:of|from) receiving\b.{0,40}\bmessages\b/,
    evidence: "unconfirmed",
  },
  {
    re: anyOf(
      /\b(?:kaufer|kunde)\b.{0,60}\b(?:keine (?:unaufgeforderten )?nachrichten|nachrichten abgelehnt|abgemeldet)\b/,
      /\b(?:acheteur|client)\b.{0,60}\bne (?:plus |pas )recevoir\b.{0,30}\bmessages\b/,
      /\b(?:comprador|cliente)\b.{0,60}\bno (?:desea )?recibir\b.{0,30}\bmensajes\b/,
      /\b(?:acquirente|cliente)\b.{0,60}\bnon (?:desidera )?ricevere\b.{0,30}\bmessaggi\b/,
      /\b(?:comprador|cliente)\b.{0,60}\bnao receber\b.{0,30}\bmensagens\b/,
      /(?:買い手|購入者).{0,30}メッセージ.{0,12}(?:受信(?:を)?(?:拒否|停止)|受け取らない)|买家.{0,12}(?:选择不接收|拒收).{0,12}消息/,
    ),
    evidence: "unconfirmed",
  },
];

export const AMAZON_DELIVERY_FAILURE_FINGERPRINTS: readonly NoticeRow[] = [
  {
    re: /\b(?:your (?:e-?mail|message)|the (?:e-?mail|message) you sent)\b.{0,60}\b(?:could not be|was not|wasn't|cannot be|has not been) (?:delivered|sent)\b/,
    evidence: "unconfirmed",
  },
  {
    re: anyOf(
      /\b(?:unable to deliver|we were unable to send) (?:your|the) (?:e-?mail|message)\b/,
      /\bihre (?:e-mail|nachricht)\b.{0,60}\b(?:nicht (?:zugestellt|gesendet|ubermittelt))\b/,
      /\bvotre (?:e-mail|message)\b.{0,60}\bn'a (?:pas )?pu etre (?:remis|envoye|livre)\b/,
      /\bsu (?:correo|mensaje)\b.{0,60}\bno (?:se ha podido|se pudo|ha podido) (?:entregar|enviar)/,
      /\bil (?:suo|tuo) (?:messaggio|e-mail)\b.{0,60}\bnon (?:e stato|e stata|puo essere) (?:consegnat|inviat)/,
      /\b(?:sua|seu) (?:mensagem|e-mail)\b.{0,60}\bnao (?:foi|pode ser) (?:entregue|enviad)/,
      /メッセージ.{0,16}(?:配信|送信)(?:でき|され)ませんでした|(?:邮件|消息)(?:未能|无法)(?:送达|发送)/,
    ),
    evidence: "unconfirmed",
  },
];

export const AMAZON_CONFIRMATION_RECEIPT_FINGERPRINTS: readonly RegExp[] = [
  /\b(?:this is a copy of the (?:e-?mail|message) (?:that )?you sent|your (?:e-?mail|message) (?:to \w.{0,40} )?has been (?:sent|delivered) to)\b/,
  /\b(?:kopie (?:der|ihrer) (?:e-mail|nachricht)|ihre nachricht wurde (?:an .{0,40} )?(?:gesendet|zugestellt))\b/,
  /\b(?:copie (?:du|de votre) (?:message|e-mail)|votre message a (?:bien )?ete (?:envoye|transmis))\b/,
  /\b(?:copia (?:del|de su) (?:mensaje|correo)|su mensaje (?:ha sido|se ha) enviado)\b/,
  /\b(?:copia del (?:suo |tuo )?messaggio|il (?:suo|tuo) messaggio e stato inviato|copia da (?:sua )?mensagem|sua mensagem foi enviada)\b/,
  /メッセージ(?:の控え|を送信しました)|(?:您的)?消息已(?:发送|送达)给/,
];

export const AMAZON_RETURNS_CLAIMS_FINGERPRINTS: readonly { re: RegExp; message_type: ClaimType }[] = [
  {
    re: anyOf(
      /\ba[- ]to[- ]z (?:guarantee|claim|garantie|garantia|garanzia)\b|\b(?:garantie|garantia|garanzia) (?:de la )?a(?: ?a ?|-bis-| a la | alla )z\b/,
      /マーケットプレイス保証|亚马逊商城交易保障|a-z索赔/,
    ),
    message_type: "a_to_z_claim",
  },
  {
    re: anyOf(
      /\b(?:chargeback|charge back) (?:claim|notification|request)\b|\bcredit card dispute\b|\br(?:u|ue)ckbuchung\b|\bcontracargo\b|\briaddebito\b/,
      /チャージバック|信用卡拒付/,
    ),
    message_type: "chargeback_notice",
  },
  {
    re: anyOf(
      /\breturn (?:authori[sz]ation )?request(?:ed)?\b|\b(?:customer|buyer) (?:has )?requested (?:a )?return\b/,
      /\b(?:rucksendeantrag|rucksendeanfrage|rucksendung (?:beantragt|angefordert))\b|\bdemande (?:de|d'autorisation de) retour\b/,
      /\bsolicitud de devolucion\b|\brichiesta di (?:reso|restituzione)\b|\bsolicitacao de devolucao\b/,
      /返品リクエスト|返品申請|退货申请|退货请求/,
    ),
    message_type: "return_request",
  },
];

/** The text speaks as Amazon. Somebody who only tells of Amazon doesn't. */
export const AMAZON_PHISHING_IMPERSONATION_RE = anyOf(
  /\b(?:dear|hello|hi|attention) (?:valued )?(?:amazon (?:seller|merchant|selling partner|customer|user|member)\b|(?:seller|merchant|selling partner)\b.{0,300}\bamazon\b)/,
  /\b(?:amazon (?:seller (?:central|support|performance|services)|marketplace|security|account|payments?|compliance|customer service) (?:team|department|center|centre|alert|notice|notification)|the amazon team|amazon services (?:llc|europe)|amazon security)\b|\bamazon(?: seller central|\.[a-z.]{2,6}) ?:/,
  /\byour amazon (?:seller |selling |seller central )?account (?:has been|was|is|will be)\b/,
  /\b(?:ihr amazon[- ](?:verkaufer)?konto|lieber amazon[- ]?(?:verkaufer|kunde)|amazon[- ]?(?:sicherheits)?team|votre compte (?:vendeur )?amazon|cher vendeur amazon|l'equipe amazon)\b/,
  /\b(?:su cuenta (?:de vendedor )?(?:de )?amazon|estimado vendedor de amazon|el equipo de amazon|il (?:suo|tuo) account (?:venditore )?amazon|gentile venditore amazon|il team amazon|sua conta (?:de vendedor )?(?:da )?amazon|prezado vendedor da amazon|equipe da amazon)\b/,
  /(?:尊敬的|亲爱的)亚马逊卖家|亚马逊卖家(?:您好|你好)|亚马逊(?:卖家支持|安全|账户)(?:团队|中心|部)|您的亚马逊(?:卖家)?(?:账户|账号)|amazon(?:出品者|セラー)様|amazonアカウント(?:が|は|の(?:お?支払|情報|確認))/,
);

export const AMAZON_PHISHING_ACTION_RES: readonly { re: RegExp; code: string }[] = [
  {
    code: "verify_account",
    re: anyOf(
      /\b(?:verify|confirm|validate|update|reactivate|restore|unlock)\b.{0,30}\b(?:access|account|identity|information|details|billing|payment|bank)\b/,
      /\b(?:konto|identitat|daten|zahlungsdaten)\b.{0,40}\b(?:bestatigen|verifizieren|aktualisieren)\b|\b(?:bestatigen|verifizieren|aktualisieren) sie (?:ihre?|ihr) (?:konto|identitat|\w{0,12}daten)\b|\b(?:verifier|confirmer|mettre a jour)\b.{0,30}\b(?:compte|identite|informations)\b/,
      /\b(?:verifi(?:que|car|chi)|confirm(?:e|ar|i|are)|actuali(?:ce|zar)|aggiorn(?:i|are)|atualiz(?:e|ar))\b.{0,30}\b(?:cuenta|identidad|datos|account|identita|dati|conta|dados)\b/,
      /(?:验证|驗證|确认|確認|更新)(?:您的)?(?:账[户号]|帳[戶號]|身份|付款|银行)|(?:アカウント|本人|支払い)(?:方法)?(?:の?情報)?(?:を|の)?(?:確認|更新|認証)/,
    ),
  },
  {
    code: "click_link",
    re: /\bclick (?:here|below|on the|the (?:link|button))\b|\b(?:klicken sie|cliquez|haga clic|clicca|clicchi|clique)\b|点击(?:此处|下方|以下|链接)|(?:こちら|リンク)を?(?:クリック|から)/,
  },
  {
    code: "suspension_threat",
    re: /\b(?:suspend(?:ed)?|deactivat(?:e|ed|ion)|permanently (?:closed|blocked)|gesperrt|suspendu|desactive|suspendid[ao]|sospeso|suspensa|bloquead[ao])\b|(?:停用|冻结|封禁|暂停)|停止(?:されました|されます)|利用制限/,
  },
  {
    code: "credentials",
    re: /\b(?:password|passwort|mot de passe|contrasena|senha|one[- ]time (?:code|password)|otp|verification code)\b|密码|验证码|パスワード|認証コード/,
  },
  {
    code: "payment",
    re: /\b(?:gift cards?|wire transfer|bitcoin|western union|pay (?:the|a) (?:fee|fine)|outstanding (?:fee|balance))\b|礼品卡|电汇|缴纳罚款|ギフト券/,
  },
];

export const AMAZON_CS_RELAY_IT_MARKERS: readonly RegExp[] = [
  /\bservizio clienti (?:di )?amazon\b/,
  /\b(?:il|un) cliente (?:ci )?ha contattat[oi]\b|\bcontattat[oi] dal cliente\b/,
  /\b(?:gentile|caro) venditore\b/,
  /\b(?:la )?preghiamo di (?:contattare|rispondere|fornire)\b/,
  /\bnumero (?:d'|di )ordine\b/,
  /\bentro (?:24|48) ore\b/,
];
export const AMAZON_CS_RELAY_IT_MIN_MARKERS = 3;
