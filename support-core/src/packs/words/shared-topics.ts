import type { TopicWords } from "./topic-words.ts";

// What customers write about, whatever a brand sells. They are their everyday words, not those of a help centre.

export const REFUND: TopicWords = {
  en: "refund, money back, reimburs, give me back my money, return it, return this, return the, return my, returning my, returning the, to return, send it back, send them back, sending it back",
  zh: "退款, 退货, 退钱, 退费, 退换, 退回, 把钱退, 钱退给我, 换货, 退掉, 想退, 要退",
  ja: "返金, 返品, 払い戻し, 払戻, お金を返, 交換してほしい, 交換を希望",
  de: "erstatt, rückerstattung, geld zurück, zurückgeben, zurückschicken, zurücksenden, retoure, widerruf, umtausch",
  fr: "rembours, rendez-moi mon argent, renvoyer, retourner l, retourner mon, retourner ma, retourner cet, rétractation, échanger, faire un retour",
  es: "reembols, devolver, devuélv, devolución, mi dinero de vuelta, cambiarlo por",
  it: "rimbors, restituire, restituzione, rendere il prodotto, fare il reso, un reso, del reso, recesso, soldi indietro, ridatemi i soldi",
  pt: "reembols, devolver, devolução, devolvam, estorno, dinheiro de volta, trocar o produto, arrependimento",
};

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

export const COMPLAINT: TopicWords = {
  en: "complain, unacceptable, terrible, horrible, awful, worst, scam, rip-off, ripped off, disgusting, furious, ridiculous, fed up, very disappointed, so disappointed, compensat, bad review, 1 star, one star",
  zh: "投诉, 差评, 骗子, 骗人, 太差, 垃圾, 气死, 忍无可忍, 非常失望, 太失望, 赔偿, 补偿, 不能接受, 给个说法",
  ja: "苦情, クレーム, ひどい, 最悪, 詐欺, 許せ, がっかり, 納得でき, 補償, 賠償, 低評価",
  de: "beschwer, unverschämt, frechheit, katastrophe, unmöglich, betrug, enttäuscht, entschädigung, schadensersatz, schlechte bewertung, inakzeptabel",
  fr: "réclamation, inadmissible, inacceptable, scandaleux, honteux, arnaque, très déçu, dédommag, mauvais avis, une honte",
  es: "queja, reclamación, inaceptable, vergüenza, estafa, pésimo, horrible, muy decepcionad, indemniz, compensación, mala reseña",
  it: "reclamo, inaccettabile, vergogna, vergognoso, truffa, pessimo, pessima, molto deluso, molto delusa, risarcimento, indennizzo, recensione negativa",
  pt: "reclamação, inaceitável, vergonha, golpe, péssimo, horrível, muito decepcionad, indeniza, indemniza, compensação, avaliação negativa",
};

export const PRICE: TopicWords = {
  en: "how much, price, discount, coupon, promo code, voucher, student discount, on sale, cheaper",
  zh: "多少钱, 价格, 报价, 优惠, 折扣, 打折, 便宜, 券码",
  ja: "いくら, 値段, 価格, 割引, クーポン, セール",
  de: "was kostet, wie viel kostet, wieviel kostet, preis, rabatt, gutschein, angebot",
  fr: "combien coûte, quel est le prix, le prix, réduction, code promo, bon d'achat, soldes",
  es: "cuánto cuesta, precio, descuento, cupón, código promocional, oferta",
  it: "quanto costa, prezzo, sconto, buono sconto, codice promozionale, offerta",
  pt: "quanto custa, preço, desconto, cupom, cupão, código promocional, promoção",
};

export const HUMAN_WANTED: TopicWords = {
  en: "speak to a human, talk to a human, real person, speak to someone, talk to someone, human agent, live agent, speak to a manager, your manager, call me",
  zh: "转人工, 人工客服, 真人, 找你们经理, 找负责人, 给我打电话",
  ja: "人と話, 担当者, オペレーター, 責任者, 電話してください, 電話をください",
  de: "mit einem menschen, echten menschen, mitarbeiter sprechen, vorgesetzt, geschäftsführ, rufen sie mich an",
  fr: "parler à quelqu'un, un humain, un conseiller, une vraie personne, un responsable, appelez-moi",
  es: "hablar con una persona, hablar con alguien, una persona real, un agente humano, un responsable, el encargado, llámenme",
  it: "parlare con una persona, parlare con qualcuno, un operatore, una persona vera, un responsabile, chiamatemi",
  pt: "falar com uma pessoa, falar com alguém, atendente humano, uma pessoa real, um responsável, o gerente, liguem para mim",
};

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
  en: "guest post, backlink, link building, seo service, seo agency, rank your website, rank higher on google, grow your business, increase your sales, boost your sales, lead generation service, our factory, we are a manufacturer, book a quick call, 15-minute call",
  zh: "seo优化服务, 代运营, 推广合作, 引流, 我们是一家工厂, 厂家直销, 贵公司合作, 外链",
  ja: "seo対策, 営業のご提案, 弊社サービス, 集客支援, 売上アップ, 被リンク",
  de: "gastbeitrag, seo-agentur, seo-dienst, mehr umsatz für ihr, mehr kunden gewinnen, linkaufbau, unser hersteller",
  fr: "article invité, agence seo, référencement de votre site, netlinking, augmenter vos ventes, développer votre activité",
  es: "artículo invitado, agencia seo, posicionamiento de su web, enlaces de calidad, aumentar sus ventas, aumentar tus ventas",
  it: "agenzia seo, posizionamento del suo sito, posizionamento del vostro sito, link building, aumentare le vendite, aumentare le vostre vendite",
  pt: "agência de seo, posicionamento do seu site, aumentar suas vendas, aumentar as suas vendas, artigo convidado",
};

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
