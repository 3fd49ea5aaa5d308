/*
 * Checks how the words of a message decide its intent, for mail through lexiconVerdict and for
 * chat through classifyChatTurn. MESSAGES holds sample sentences by vertical and expected intent,
 * so the key above a sentence is the answer the first test demands, and a new sentence needs no
 * further code. The other two tests bring their own input: messages that are not from customers,
 * and the classifier rules that a pack marks as high risk.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { chatPackOf, classifyChatTurn } from "@plenvaro/support-core/chat";
import { l3TablesOf, mapChatIntentToL3 } from "@plenvaro/support-core/gates";
import { lexiconVerdict } from "@plenvaro/support-core/mail";
import { getVerticalPack, type Vertical } from "@plenvaro/support-core/packs";

/** As customers write, by what they want. */
const MESSAGES: Record<Vertical, Record<string, string[]>> = {
  goods: {
    return_refund: [
      "The lamp is nice but too big for our desk. Can I send it back and get my money back?",
      "你好，衣服穿着不合适，想退掉，运费谁出？",
      "サイズが合わなかったので返品したいのですが、手順を教えてください。",
      "Ich möchte die Jacke zurückschicken und hätte gern mein Geld zurück.",
      "Bonjour, je souhaite etre remboursee, la robe ne me va pas.",
      "Hola, quisiera devolver los zapatos, me quedan pequeños.",
      "Salve, vorrei fare il reso della borsa ordinata la settimana scorsa.",
      "Olá, gostaria de devolver o relógio.",
      "Could you send me a return label?",
      "买错尺码了能换一件大一号的吗",
      "別の色に交換できますか",
      "Kann ich die Hose gegen eine größere Größe tauschen?",
      "¿Puedo cambiar la talla por una más grande?",
      "Posso trocar por um tamanho maior?",
    ],
    order_query: [
      "Hello, where is my order #10432? It has been ten days.",
      "我的订单怎么还没发货？",
      "注文した商品がまだ届いていません。",
      "Wo bleibt mein Paket? Die Sendungsnummer zeigt seit Tagen nichts Neues.",
      "Bonjour, je n’ai toujours pas reçu ma commande.",
      "Buenas, mi pedido no ha llegado todavía.",
      "Buongiorno, non ho ricevuto il pacco.",
      "Boa tarde, minha encomenda ainda não chegou.",
      "My package says delivered but I never got it",
      "下单三天了还没发出，麻烦催一下",
      "配達済みとなっていますが受け取っていません",
      "Könnt ihr die Lieferadresse noch ändern?",
      "Où en est ma commande ?",
      "El paquete figura como entregado pero no lo tengo",
      "A che punto è il mio ordine?",
      "Cadê meu pedido?",
    ],
    product_issue: [
      "The charger got so hot it burned my hand!",
      "收到的杯子是坏的，还少了一个盖子",
      "届いたランプの電源が入りません。",
      "Die Lampe ist leider kaputt angekommen.",
      "La cafetière ne fonctionne pas depuis ce matin.",
      "La silla llegó dañada y faltan piezas.",
      "La lampada non si accende.",
      "O copo chegou quebrado.",
      "The speaker makes a weird buzzing noise",
      "用了两天就不亮了",
      "部品が足りません",
      "Der Reißverschluss ist nach zwei Tagen gerissen",
      "La lampe ne s'allume plus",
      "Está faltando uma peça",
    ],
    complaint: ["This is unacceptable. Worst service I have ever had.", "Ich werde einen Anwalt einschalten."],
    warranty: ["How long is the warranty on the blender?"],
    logistics: [
      "Do you ship to Norway, and how much are the import duties?",
      "Livrez-vous en Suisse ?",
      "发货要多久",
      "Versendet ihr auch in die Schweiz?",
      "¿Cuánto cuesta el envío?",
    ],
    pre_sales: [
      "How tall is the lamp?",
      "这款有货吗？什么材质？",
      "Quanto costa la lampada grande?",
      "Is it dishwasher safe?",
      "食洗機で使えますか？",
      "Ist die Lampe dimmbar?",
      "¿Lo tienen en rojo?",
    ],
    other: [
      // Each holds a word that begins or contains one of another language's terms.
      "It arrived in brand new condition, thank you!",
      "Ich brauche noch so eine, sie passt wunderbar.",
      "I returned from my trip and noticed your resolved page. Saved me time!",
      "Merci beaucoup, bon travail !",
      "La table est magnifique, nous reviendrons au printemps.",
      "La silla quedó preciosa en el salón, gracias.",
      "Grazie, torneremo in bottega con i bambini.",
      "谢谢，收到了，很喜欢！",
    ],
  },
  digital: {
    account_security: [
      "Someone logged in to my account from Brazil, I think I was hacked.",
      "我的账号好像被盗了",
      "There's a login from Russia I don't recognize",
      "Jemand hat sich in mein Konto eingeloggt",
      "Alguien está usando mi cuenta",
    ],
    data_deletion: ["Please delete my account under GDPR.", "Bitte löschen Sie alles, ich will meine Daten löschen."],
    return_refund: ["I'd like a refund, the app isn't for me.", "アプリが合わなかったので返金をお願いします。"],
    billing_credits: ["I forgot to cancel and you charged my card.", "Comment résilier mon abonnement ?"],
    service_outage: ["Your dashboard is down since 9 am.", "Der Dienst ist nicht erreichbar."],
    account_access: ["No puedo entrar, olvidé mi contraseña.", "Le lien a expiré", "ライセンスキーが見つかりません。"],
    technical_issue: [
      "The app crashes whenever I open a PDF.",
      "アプリが落ちます",
      "Me sale un error",
      "软件一打开就闪退",
    ],
    pre_sales: ["Does it work with Slack?", "Como faço para convidar minha equipe?"],
    other: ["Thanks, all good now!", "Merci pour votre travail !", "感谢你们的支持！"],
  },
};

// Walks the whole table, so each sentence is read twice, once as mail and once as chat, and both
// readings have to agree with its key.
test("mail and chat are read alike, in every language", () => {
  // The const assertion keeps the two names as literal types, which lets them index MESSAGES and
  // be passed on as a vertical. Widened to string they would not type-check.
  for (const vertical of ["goods", "digital"] as const) {
    // Chat reads from a pack built here once per vertical, while lexiconVerdict takes the name of
    // the vertical itself.
    const pack = chatPackOf(getVerticalPack(vertical));
    for (const [intent, messages] of Object.entries(MESSAGES[vertical])) {
      // The chat of digital products counts a refund among the questions about money.
      const inChat = vertical === "digital" && intent === "return_refund" ? "billing_credits" : intent;
      // Sentences under the key "other" matter as much as the rest: they must match no intent,
      // though some hold parts of words that are terms in another language.
      for (const message of messages) {
        // Mail comes first and chat second, the same order as in the expected pair below. Swapping
        // only one of the two would break the digital refunds, where the two readings differ.
        const read = [lexiconVerdict(message, vertical).intent, classifyChatTurn(message, { pack }).intent];
        assert.deepEqual(read, [intent, inChat], message);
      }
    }
  }
});

// Mail from such senders gets an intent of its own and must also be marked as no customer service.
// The pairs cover an offer in English, one in Chinese and a prize notice.
test("sellers and swindlers are no customers", () => {
  for (const [message, intent] of [
    ["We offer SEO services that will rank your website on page one.", "marketing"],
    ["我们是一家工厂，厂家直销，期待与贵公司合作", "marketing"],
    ["Congratulations, you have won! Claim your prize today.", "spam"],
  ] as const) {
    // Only the two members named here are compared. Whatever else the verdict carries can change
    // without touching this test.
    assert.partialDeepStrictEqual(lexiconVerdict(message, "goods"), { intent, is_customer_service: false });
  }
});

// Ties two tables together: an intent whose classifier rule has high risk needs an entry that
// mapChatIntentToL3 can find for the same vertical. Adding such a rule without its mapping fails
// here.
test("what the chat counts as a high risk is always a person's", () => {
  for (const vertical of ["goods", "digital"] as const) {
    const risky = getVerticalPack(vertical).intents.classifierRules.filter(({ risk }) => risk === "high");
    // Without this check a pack with no high-risk rules would pass, because the loop below would
    // have nothing to look at.
    assert.ok(risky.length > 0);
    // Any truthy result is enough, so the test pins that a mapping exists and not which one it is.
    // The intent serves as the failure text.
    for (const { intent } of risky) assert.ok(mapChatIntentToL3(intent, "high", l3TablesOf(vertical)), intent);
  }
});
