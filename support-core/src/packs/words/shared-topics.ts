import type { TopicWords } from "./topic-words.ts";

// What customers write about, whatever a brand sells. They are their everyday words, not those of a help centre.

export const REFUND: TopicWords = {
  en: "refund, money back, reimburs, give me back my money, return it, return this, return the, return my, returning my, returning the, to return, send it back, send them back, sending it back, exchange it, exchange them, exchange the, exchange this, exchange my, swap it for, swap this for, swap them for, send this back, send these back, sent it back, sent them back, return label, returns label, return an item, return a pair, returned the, returned it, credit to my card, credit my card, want to exchange, like to exchange, for an exchange, return postage, return shipping, pay for the return, swap sizes, swap the size, different size instead",
  zh: "退款, 退货, 退钱, 退费, 退换, 退回, 把钱退, 钱退给我, 换货, 退掉, 想退, 要退, 无理由, 换一件, 换一双, 换一条, 换大一, 换小一, 换个颜色, 换个尺码, 换颜色, 换尺码, 换码, 能退, 可以退, 想换个大, 想换个小, 换个大, 换个小",
  ja: "返金, 返品, 払い戻し, 払戻, お金を返, 交換してほしい, 交換を希望, 色に交換, サイズに交換, 交換をお願い, 交換していただ, 返送, 着払い, 返したい, サイズ交換",
  de: "erstatt, rückerstattung, geld zurück, zurückgeben, zurückschicken, zurücksenden, retoure, widerruf, umtausch, rücksende, geld wieder, gegen eine größere, gegen eine kleinere, gegen eine andere, gegen ein anderes, gegen einen anderen, wo bleibt mein geld, bekomme ich mein geld",
  fr: "rembours, rendez-moi mon argent, renvoyer, retourner l, retourner mon, retourner ma, retourner cet, rétractation, échanger, faire un retour, étiquette de retour, bordereau de retour, retourner ce, retourner un, me faire rembourser, reprendre l'article, la renvoyer, le renvoyer, les renvoyer",
  es: "reembols, devolver, devuélv, devolución, mi dinero de vuelta, cambiarlo por, cambiar la talla, cambiar de talla, cambiar por, cambiarla por, cambiarlos por, cambiar el color, etiqueta de devolución",
  it: "rimbors, restituire, restituzione, rendere il prodotto, fare il reso, un reso, del reso, recesso, soldi indietro, ridatemi i soldi, cambiare la taglia, cambiare taglia, cambiare con, cambiarla con, cambiarlo con, cambiarle con, cambiare colore, etichetta di reso, rispedire indietro, rimandare indietro, posso renderl, vorrei renderl",
  pt: "reembols, devolver, devolução, devolvam, estorno, dinheiro de volta, trocar o produto, arrependimento, trocar por, posso trocar, quero trocar, gostaria de trocar, queria trocar, fazer a troca, etiqueta de devolução, cadê meu dinheiro, quero meu dinheiro",
};

/**
 * The customer turns to the bank, the card issuer or a payment service, or reports a charge made
 * twice or without consent. English asks for a verb, as in "call my bank", while "meine bank", "mi
 * banco" and "meu banco" count on their own. "unauthorized charge" is about money and stands here
 * in both spellings; "unauthorized access" is about a login and stands in ACCOUNT_SECURITY.
 */
export const CHARGEBACK: TopicWords = {
  en: "chargeback, charge back, dispute the charge, dispute this charge, dispute the payment, open a dispute, opened a dispute, paypal case, paypal claim, contact my bank, call my bank, a-to-z claim, unauthorized charge, unauthorised charge, charged twice, double charged",
  zh: "拒付, 信用卡争议, 找银行, 银行投诉, 发起争议, 开争议, 盗刷, 重复扣款, 扣了两次, 多扣",
  ja: "チャージバック, 支払いの異議, 異議申し立て, カード会社に連絡, 二重請求, 二重に請求, 不正請求",
  de: "rückbuchung, rückbuchen, käuferschutz, paypal-fall, meine bank, doppelt abgebucht, unberechtigte abbuchung, lastschrift zurück",
  fr: "rétrofacturation, litige paypal, ouvrir un litige, contester le paiement, contester ce paiement, faire opposition, débité deux fois, prélèvement non autorisé, contacter ma banque",
  es: "contracargo, disputa en paypal, abrir una disputa, disputar el cargo, mi banco, cobrado dos veces, cobro duplicado, cargo no autorizado",
  it: "contestare l'addebito, contestazione paypal, aprire una controversia, la mia banca, addebitato due volte, doppio addebito, addebito non autorizzato",
  pt: "contestar a cobrança, contestar a compra, abrir uma disputa, disputa no paypal, meu banco, cobrado duas vezes, cobrança duplicada, cobrança indevida",
};

/**
 * Courts, lawyers and consumer bodies. Words with an everyday sense are kept in a phrase: German
 * "anzeige" can also be an advert or a display, so it stands as "anzeige erstatten" and
 * "strafanzeige", and Portuguese "processar" can also mean handling a payment, so it stands as
 * "processar vocês". Disputes through a bank belong to CHARGEBACK.
 */
export const LEGAL_THREAT: TopicWords = {
  en: "lawyer, attorney, lawsuit, legal action, sue you, suing you, small claims, take you to court, see you in court, trading standards, consumer protection, better business bureau",
  zh: "律师, 起诉, 告你, 法院, 法律途径, 消费者协会, 消协, 12315, 工商投诉, 曝光你",
  ja: "弁護士, 訴え, 訴訟, 裁判, 法的措置, 消費者センター, 消費生活センター",
  de: "anwalt, rechtsanwalt, klage einreichen, verklagen, rechtliche schritte, vor gericht, gerichtlich, abmahnung, verbraucherzentrale, anzeige erstatten, strafanzeige",
  fr: "mon avocat, un avocat, nos avocats, porter plainte, poursuites, poursuivre en justice, tribunal, mise en demeure, action en justice, répression des fraudes, dgccrf",
  es: "abogado, abogada, demandar, demanda judicial, denuncia, acciones legales, tribunal, juzgado, oficina del consumidor",
  it: "avvocato, denuncia, vie legali, azioni legali, querela, tribunale, diffida, associazione consumatori",
  pt: "advogado, advogada, processar vocês, processo judicial, ação judicial, medidas legais, tribunal, procon, livro de reclamações",
};

/**
 * Anger at the company, whatever the cause, with claims for compensation and threats of a bad
 * review. English asks for "very disappointed" or "so disappointed", so the plain word doesn't
 * count, whereas German "enttäuscht" does. Stems reach only as far as the spelling holds:
 * "complain" fits "complaint", but "thief" doesn't fit "thieves" and "escroc" doesn't fit
 * "escroquerie", so both forms are listed.
 */
export const COMPLAINT: TopicWords = {
  en: "complain, unacceptable, terrible, horrible, awful, worst, scam, rip-off, ripped off, disgusting, furious, ridiculous, fed up, very disappointed, so disappointed, compensat, bad review, 1 star, one star, thief, thieves, fraud, crook, liar, shame on you, joke of a company, unhappy with, not happy with, dissatisfied, never again, never buy from, never order from, never shop, stay away from, waste of money, false advertising, misleading, poor service, poor customer service, bad service, rude, nobody answers, nobody replies, no one answers, no one replies, ignoring my",
  zh: "投诉, 差评, 骗子, 骗人, 太差, 垃圾, 气死, 忍无可忍, 非常失望, 太失望, 赔偿, 补偿, 不能接受, 给个说法, 被骗, 小偷, 坑人, 太过分, 欺骗, 黑店, 无良, 态度差, 态度太, 态度恶劣, 没人理, 再也不买, 再也不会买, 假货, 虚假宣传, 都没人回, 没人回复, 什么服务",
  ja: "苦情, クレーム, ひどい, 最悪, 詐欺, 許せ, がっかり, 納得でき, 補償, 賠償, 低評価, だまされ, 騙され, 泥棒, 二度と買, 二度と利用, 対応が悪, 不誠実, 不満, 腹が立, 偽物, 返事がない, 返信がない, 無視され",
  de: "beschwer, unverschämt, frechheit, katastrophe, unmöglich, betrug, enttäuscht, entschädigung, schadensersatz, schlechte bewertung, inakzeptabel, ihr diebe, abzocke, verarsch, zumutung, unzumutbar, nie wieder, verärgert, unzufrieden, schlechter service, schlechter kundenservice, lächerlich, saftladen, antwortet keiner, antwortet niemand, keiner antwortet, niemand antwortet, antwortet mir hier",
  fr: "réclamation, inadmissible, inacceptable, scandaleux, honteux, arnaque, très déçu, dédommag, mauvais avis, une honte, voleurs, escroc, c'est du vol, escroquerie, plus jamais, mécontent, déplorable, lamentable, se moque de moi, moquez de moi, personne ne répond, scandaleu",
  es: "queja, reclamación, inaceptable, vergüenza, estafa, pésimo, horrible, muy decepcionad, indemniz, compensación, mala reseña, ladrón, ladrones, sinvergüenza, un timo, nunca más, mal servicio, pésima, indignad, indignante, engañad, tomadura de pelo, nadie contesta, nadie responde",
  it: "reclamo, inaccettabile, vergogna, vergognoso, truffa, pessimo, pessima, molto deluso, molto delusa, risarcimento, indennizzo, recensione negativa, ladri, truffator, mai più, scandalos, presa in giro, insoddisfatt, deludente, arrabbiat, nessuno risponde, assurdo",
  pt: "reclamação, inaceitável, vergonha, golpe, péssimo, horrível, muito decepcionad, indeniza, indemniza, compensação, avaliação negativa, ladrão, ladrões, golpista, enganad, nunca mais compro, descaso, desrespeito, péssima, insatisfeit, reclame aqui, palhaçada, uma burla, ninguém responde, absurdo",
};

/**
 * French has "le prix" and not the bare "prix", which also means a prize and occurs in "réclamez
 * votre prix" in JUNK. Spanish "precio" likewise comes with a neighbour, as in "precio de", since
 * the bare word is also found inside "aprecio". German "preis" stands alone and so fits "preise"
 * and "preisliste" too.
 */
export const PRICE: TopicWords = {
  en: "how much, price, discount, coupon, promo code, voucher, student discount, on sale, cheaper",
  zh: "多少钱, 价格, 报价, 优惠, 折扣, 打折, 便宜, 券码",
  ja: "いくら, 値段, 価格, 割引, クーポン, セール",
  de: "was kostet, wie viel kostet, wieviel kostet, preis, rabatt, gutschein, angebot",
  fr: "combien coûte, quel est le prix, le prix, réduction, code promo, bon d'achat, soldes",
  es: "cuánto cuesta, descuento, cupón, código promocional, oferta, el precio, qué precio, precio de, precio por",
  it: "quanto costa, prezzo, sconto, buono sconto, codice promozionale, offerta",
  pt: "quanto custa, preço, desconto, cupom, cupão, código promocional, promoção",
};

/**
 * Includes asking whether a bot is answering, not just asking for a person. "speak with a" is left
 * open at the end to fit "speak with a supervisor" and the like. French "personne" can mean a
 * person or nobody, so "une personne réelle" is here while "personne ne répond" is in COMPLAINT.
 */
export const HUMAN_WANTED: TopicWords = {
  en: "speak to a human, talk to a human, real person, speak to someone, talk to someone, human agent, live agent, speak to a manager, your manager, call me, are you a bot, is this a bot, are you a robot, real human, actual person, actual human, human please, agent please, speak to an agent, talk to an agent, speak with someone, speak with a, connect me to, representative, customer service number",
  zh: "转人工, 人工客服, 真人, 找你们经理, 找负责人, 给我打电话, 要人工, 人工服务, 找人工, 有人吗, 有人在吗, 有没有人, 是机器人, 客服电话",
  ja: "人と話, 担当者, オペレーター, 責任者, 電話してください, 電話をください, ロボットですか, 人間と, 電話番号を, 有人対応",
  de: "mit einem menschen, echten menschen, mitarbeiter sprechen, vorgesetzt, geschäftsführ, rufen sie mich an, echte person, mit jemandem sprechen, mit jemandem reden, kundenberater, bist du ein bot, bist du ein roboter",
  fr: "parler à quelqu'un, un humain, un conseiller, une vraie personne, un responsable, appelez-moi, une personne réelle, parler à une personne, parler avec quelqu'un, êtes-vous un robot, es-tu un robot, me rappeler",
  es: "hablar con una persona, hablar con alguien, una persona real, un agente humano, un responsable, el encargado, llámenme, un agente, es un robot, un humano, eres un bot, llamarme",
  it: "parlare con una persona, parlare con qualcuno, un operatore, una persona vera, un responsabile, chiamatemi, un essere umano, sei un bot, sei un robot, una persona reale, chiamarmi",
  pt: "falar com uma pessoa, falar com alguém, atendente humano, uma pessoa real, um responsável, o gerente, liguem para mim, um atendente, uma atendente, um humano, é um robô, me ligar",
};

/**
 * Short words are given a neighbour where they would turn up elsewhere: "nif" is part of
 * "significa", so Portuguese has "com nif" and "meu nif"; French "reçu" also means received, as in
 * "pas reçu" in ORDER_STATUS, so it stands as "un reçu". Others still overlap with BILLING:
 * "factura" is inside "facturación", and "rechnung" inside "abrechnung".
 */
export const INVOICE: TopicWords = {
  en: "invoice, receipt, vat number, tax id, billing address",
  zh: "发票, 开票, 收据, 抬头, 税号",
  ja: "領収書, 請求書, インボイス, 宛名",
  de: "rechnung, quittung, umsatzsteuer, ust-id",
  fr: "facture, un reçu, reçu d'achat, numéro de tva, adresse de facturation",
  es: "factura, recibo de compra, comprobante, datos fiscales, dirección de facturación",
  it: "fattura, ricevuta, scontrino, partita iva, indirizzo di fatturazione",
  pt: "fatura, nota fiscal, recibo, com nif, meu nif, cnpj, endereço de cobrança",
};

/** Sellers, agencies and link builders write to the support address too. */
export const SALES_PITCH: TopicWords = {
  en: "guest post, backlink, link building, seo service, seo agency, rank your website, rank higher on google, grow your business, increase your sales, boost your sales, lead generation service, our factory, we are a manufacturer, book a quick call, 15-minute call, link exchange, exchange links, sponsored post, collaboration opportunity, wholesale supplier",
  zh: "seo优化服务, 代运营, 推广合作, 引流, 我们是一家工厂, 厂家直销, 贵公司合作, 外链",
  ja: "seo対策, 営業のご提案, 弊社サービス, 集客支援, 売上アップ, 被リンク",
  de: "gastbeitrag, seo-agentur, seo-dienst, mehr umsatz für ihr, mehr kunden gewinnen, linkaufbau, unser hersteller",
  fr: "article invité, agence seo, référencement de votre site, netlinking, augmenter vos ventes, développer votre activité",
  es: "artículo invitado, agencia seo, posicionamiento de su web, enlaces de calidad, aumentar sus ventas, aumentar tus ventas",
  it: "agenzia seo, posizionamento del suo sito, posizionamento del vostro sito, link building, aumentare le vendite, aumentare le vostre vendite",
  pt: "agência de seo, posicionamento do seu site, aumentar suas vendas, aumentar as suas vendas, artigo convidado",
};

/**
 * Prize, loan and investment bait, as against SALES_PITCH, where somebody offers a trade or a
 * service. The entries are whole phrases because the single words occur in ordinary messages: "you
 * have won" fits, but a customer asking about a prize draw doesn't. Shortening one to "prize" or
 * "loan" would bring such customers in.
 */
export const JUNK: TopicWords = {
  en: "you have won, claim your prize, lottery winner, crypto investment, guaranteed profit, inheritance fund, next of kin, business loan offer",
  zh: "恭喜您中奖, 中奖通知, 领取奖金, 稳赚不赔, 虚拟币投资, 低息贷款",
  ja: "当選おめでとう, 当選しました, 賞金を受け取, 必ず儲かる, 仮想通貨投資",
  de: "sie haben gewonnen, ihr gewinn wartet, krypto-investition, garantierter gewinn, erbschaft von",
  fr: "vous avez gagné, réclamez votre prix, investissement crypto, profit garanti, héritage de",
  es: "ha ganado un premio, reclame su premio, inversión en criptomonedas, ganancias garantizadas, herencia de",
  it: "hai vinto, ha vinto un premio, ritiri il suo premio, investimento in criptovalute, guadagno garantito",
  pt: "você ganhou, resgate seu prêmio, investimento em criptomoedas, lucro garantido",
};
