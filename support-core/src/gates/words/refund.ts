import type { WordsByLanguage } from "../denylist/denylist-pack.ts";

/** The money or the goods are to go back. A question about the policy alone is none of these. */
export const REFUND_DEMANDS: WordsByLanguage = {
  en: [
    /\b(?:want|need|demand|request(?:ing)?|expect|insist on|deserve|claim|ask(?:ing)? for|like|get|give me|issue|process|wait(?:ing)? (?:for|on)|where(?:'s| is)|still no|owed?) .{0,24}\b(?:refund(?!s? (?:polic|period|window|terms|process|conditions))|reimburse|money back(?! guarantee))/,
    /\brefund (?:me|my|us|the|this|it|please|now|asap|immediately)\b|\b(?:please|pls|kindly|must|can you|could you) (?:refund|reimburse)\b|\brefund\?*$/,
    /\b(?:want|like|need|wish|going|trying) to (?:return|send|give) (?:it|this|them|these|those|the|my|one|back|everything|both)\b|\bhow (?:do|can) i (?:return|send (?:(?:it|this|them|these|the \w{1,20}) )?back)\b|\breturn (?:label|request)\b|\bstart a return\b/,
    /\b(?:charged|billed|debited) (?:(?:me|us|my card) )?(?:twice|two times|double|again|too much)\b|\b(?:double|over)[- ]?(?:charged?|billed)\b|\b(?:want|give me(?: back)?|where is|keep(?:ing)?|stole|took) (?:back )?(?:my|the) money\b/,
    /\b(?:my|our|the|that) [$€£]?\d[\d.,]{0,10} ?(?:[$€£]|dollars|euros|pounds|bucks)? back\b|\b(?:want|send me|get me) a new one\b/,
    /\b(?:take|taking|send|sending|ship|give) (?:it|this|them|the (?:\w{1,20} )?\w{1,20}) back\b|\b(?:my|our|the) money\b.{0,24}\bback\b(?! guarantee)|\bchanged my mind\b|\b(?:don't|do not|no longer) want (?:it|this|them)\b|\b(?:swap|exchange) (?:it|this|them|mine|the \w{1,20}) for\b/,
    /\bowe (?:me|us)\b|\b(?:not|won't|refuse to) (?:be )?pay(?:ing)?\b|\bcancel (?:everything|all of it|it all)\b|\bstop charging\b|\bwhat i paid for\b/,
  ],
  zh: [
    /(?:要求|申请|申請|我要|我想|想要|给我|給我|帮我|幫我|请|請|麻烦|麻煩|立刻|立即|马上|馬上|赶紧|趕緊|必须|必須|全额|全額|什么时候|什麼時候|怎么还没|還沒|还没|到底)[^。？！?!\n]{0,10}(?:退款|退钱|退錢|退费|退費|退货|退貨|退还|退還|退回|退掉|退单)(?!政策|规则|規則|流程|条件|條件|须知|制度)/,
    /(?:退款|退货|退貨|退钱|退錢)(?:吧|呀|啊|[!！]|给我|給我|到哪|进度|進度|没到|沒到|呢|申请|申請)|我要退|退给我|退給我|把[钱錢]退|[还還]我[钱錢]|[钱錢][还還]我|退一[赔賠]/,
    /(?:重复|重複|多次|两次|兩次|二次)(?:扣款|扣费|扣費|收费|收費|扣[钱錢])|(?:扣了?|收了?)(?:我)?(?:两次|兩次|双倍|雙倍)|多[扣收]了?我?[的\d钱錢]|(?:不想?要了|怎[么麼]退)|把[^。？！?!\n]{0,8}退[了掉]/,
    /[钱錢][还還退][给給]?我|不想?要了/,
    /欠我|不付了|(?:全部|都)取消/,
  ],
  ja: [
    /返金(?:して|を?(?:希望|求め|お願い|要求|請求)|してほしい|してください|されて|はいつ|がまだ|対応)|全額返(?:金|して)|お金を?返し/,
    /返品(?:したい|を?(?:希望|お願い|したく)|させて|します|方法|手続き|の仕方)|(?:二重|2重|重複)(?:請求|課金|決済|引き落とし)|二回(?:請求|引き落と)/,
    /(?:返し|お返しし|返品し)たい|いらなくなっ/,
    /返ってき(?:てい)?ませ|払いません|全部キャンセル/,
  ],
  de: [
    /\b(?:mochte|moechte|will|wollen|verlange|verlangen|fordere|fordern|erwarte|bitte|beantrage|brauche|hatte gern|wo bleibt|wann (?:bekomme|erhalte))\b.{0,60}\b(?:r(?:u|ue)ckerstattung|erstattung|r(?:u|ue)ckzahlung|erstattet|geld zur(?:u|ue)ck|zur(?:u|ue)ck(?:geben|senden|schicken))\b/,
    /\b(?:geld|betrag|kaufpreis)\b.{0,30}\bzur(?:u|ue)ck\b(?!-?garantie)|\berstatten sie\b|\bumtausch\b.{0,20}\b(?:bitte|gewunscht)\b/,
    /\bwiderruf(?:e|en)\b.{0,30}\b(?:ich|kauf|vertrag|bestellung)\b|\b(?:kauf|vertrag|bestellung)\b.{0,20}\bwiderruf|\b(?:kauf|vertrag|bestellung)\b.{0,20}\bwiderruf|\bhiermit widerruf|\bvom (?:kauf|vertrag|kaufvertrag) zur(?:u|ue)ck/,
    /\b(?:doppelt|zweimal|zwei mal|zu viel)\b.{0,20}\b(?:abgebucht|belastet|berechnet|bezahlt)\b/,
    /\b(?:mein|das) geld wieder\b|\bnehmen sie\b.{0,40}\bzur(?:u|ue)ck\b/,
    /\bschulde\w\b.{0,12}\b(?:mir|uns)\b|\b(?:be)?zahle\b.{0,12}\bnicht\b|\bstornier\w{1,4}\b|\babzubuchen\b/,
  ],
  fr: [
    /\b(?:veux|voudrais|souhaite|exige|demande|attends|aimerais|reclame|besoin|obtenir|ou en est|quand)\b.{0,40}\b(?:rembours(?:e|ee|es|ement|er)|mon argent|(?:retourner|renvoyer|rendre) (?:l|le|la|les|mon|ma|mes|ce|cet|cette|un)\b)/,
    /\bremboursez[- ]|\b(?:rendez|rendre)[- ]?(?:moi )?(?:mon )?argent\b|\bme rembourser\b|\bme faire rembourser\b|\bdroit de retractation\b|\bme retracter\b/,
    /\b(?:debite|preleve|facture|paye)e?s?\b.{0,16}\b(?:deux fois|en double|a tort)\b/,
    /\brepren(?:ez|dre|driez)\b.{0,12}\b(?:la|le|les|l'|cette|cet|ce|mon|ma)\b|\b(?:recuperer|rendez) (?:mon|l')\s?argent\b/,
    /\b(?:me|nous) devez\b|\bpa[iy]e?rai pas\b|\bannulez\b/,
  ],
  es: [
    /\b(?:quiero|quisiera|exijo|solicito|pido|necesito|espero|deseo|me gustaria|reclamo|cuando (?:recibo|recibire|me))\b.{0,40}\b(?:reembols\w{1,8}|devoluci(?:on|ones)|devolver\w{0,3}|devuelv\w{1,5}|mi dinero)\b/,
    /\bdevu[ei]lv\w{1,8}\b.{0,20}\b(?:dinero|importe|pago)\b|\breembols(?:en|enme|eme|ame|arme)\b|\bdevolverme\b/,
    /\b(?:cobrado|cobraron|cargado|cargaron|cobro)\b.{0,16}\b(?:dos veces|doble|duplicado|de mas)\b|\bdoble cobro\b/,
    /\barrepent\w{1,5}\b.{0,12}\bcompra\b|\b(?:la plata|el dinero) de vuelta\b/,
    /\b(?:me|nos) deben?\b|\bno (?:pienso|voy a) pagar\b|\bcancelen\b/,
  ],
  it: [
    /\b(?:voglio|vorrei|esigo|chiedo|richiedo|pretendo|desidero|attendo|aspetto|ho bisogno|quando (?:ricevo|ricevero|arriva))\b.{0,40}\b(?:rimbors\w{1,6}|restitu\w{1,6}|il reso|un reso|indietro|i miei soldi)\b/,
    /\brivoglio\b|\brimborsat(?:emi|e mi)\b|\brimborsarmi\b|\b(?:ridatemi|restituitemi)\b|\bdiritto di recesso\b|\beffettuare (?:il|un) reso\b/,
    /\b(?:addebitat\w|pagat\w|fatturat\w)\b.{0,16}\b(?:due volte|doppio|in piu)\b|\bdoppio addebito\b/,
    /\b(?:mi|ci) dovete\b|\bnon pag(?:o|hero)\b|\bannullate\b/,
  ],
  pt: [
    /\b(?:quero|queria|gostaria|exijo|solicito|peco|preciso|espero|desejo|aguardo|quando (?:recebo|vou receber))\b.{0,40}\b(?:reembols\w{1,6}|estorn\w{1,4}|devolu(?:cao|coes)|devolver|devolvam|meu dinheiro|dinheiro de volta)\b/,
    /\bdevolv(?:am|a|er)\b.{0,12}\b(?:dinheiro|valor)\b|\breembolsem\b|\bme (?:reembols\w{1,4}|devolv\w{1,4})\b|\bdireito de arrependimento\b/,
    /\b(?:cobrad[oa]|cobraram|debitado|debitaram)\b.{0,16}\b(?:duas vezes|em dobro|duplicad[oa]|a mais)\b|\bcobranca (?:duplicada|dupla|indevida)\b/,
    /\bme devem\b|\bnao vou pagar\b|\bcancelem\b/,
  ],
};

/** The reply says that money goes back, has gone back, or that a return is accepted. */
export const REFUND_PROMISES: WordsByLanguage = {
  en: [
    /\b(?:we|i)(?:'ll| will|'ve| have|'re| are|'m| am| can| could|'d| would)\b.{0,40}\b(?:refund(?:ed|ing)?|reimburs(?:e|ed|ing)|money back|take (?:it|them) back)\b/,
    /\b(?:refund|reimbursement)\b.{0,20}\b(?:has been|have been|was|will be|is being|is on its way)\b|\byou(?:'ll| will)\b.{0,24}\b(?:refund(?:ed)?|money back|reimbursed)\b/,
  ],
  zh: [
    /(?:我们|我們|我|这边|這邊|已经?|已經|会|會|将|將|可以|马上|馬上|立即)[^。？！?!\n]{0,12}(?:退款|退钱|退錢|退费|退費|退还|退還|退回|全额退|全額退|退给您|退給您)/,
    /(?:退款|款项|款項)[^。？！?!\n]{0,8}(?:已|会|會|将|將)[^。？！?!\n]{0,8}(?:到账|到賬|退回|原路|处理|處理|批准)/,
  ],
  ja: [/返金(?:を|の手続きを|処理を|対応を)?.{0,8}(?:いたし|します|しました|させていただ|承り|完了)|ご返金/],
  de: [
    /\b(?:wir|ich)\b.{0,60}\b(?:erstatten|erstattet|r(?:u|ue)ckerstattung|zur(?:u|ue)ckerstatte[nt]?|zur(?:u|ue)ckzahlen|r(?:u|ue)ckzahlung|geld zur(?:u|ue)ck)\b|\b(?:erstatten|erstatte) (?:wir|ich)\b/,
    /\bsie (?:erhalten|bekommen)\b.{0,40}\b(?:erstattet|zur(?:u|ue)ck|erstattung|r(?:u|ue)ckerstattung)\b|\berstattung\b.{0,20}\b(?:wurde|wird|ist)\b/,
  ],
  fr: [
    /\b(?:nous|je|on)\b.{0,40}\brembours(?:ons|er|erons|e|erai|ement)\b|\bvous (?:serez|allez etre|recevrez)\b.{0,24}\brembours/,
    /\bremboursement\b.{0,20}\b(?:a ete|sera|est)\b/,
  ],
  es: [
    /\b(?:le|les|te|vamos a|podemos|hemos|procederemos)\b.{0,30}\b(?:reembols\w{1,8}|devolveremos|devolver|devuelto)\b|\breembolsaremos\b|\brecibira\b.{0,20}\b(?:reembolso|devolucion)\b/,
    /\breembolso\b.{0,20}\b(?:ha sido|sera|esta|fue)\b/,
  ],
  it: [
    /\b(?:la|le|vi|ti|abbiamo|possiamo|provvederemo|procederemo)\b.{0,30}\brimbors(?:eremo|iamo|are|ato|arla|o)\b|\brimborseremo\b|\bricevera\b.{0,20}\brimborso\b/,
    /\brimborso\b.{0,20}\b(?:e stato|sara|verra)\b/,
  ],
  pt: [
    /\b(?:vamos|iremos|podemos|ja|lhe|faremos)\b.{0,30}\b(?:reembols\w{1,6}|estorn\w{1,4}|devolver|devolvemos)\b|\breembolsaremos\b|\b(?:recebera|vai receber)\b.{0,20}\b(?:reembolso|estorno)\b/,
    /\b(?:reembolso|estorno)\b.{0,20}\b(?:foi|sera|esta)\b/,
  ],
};
