/*
 * Sends short customer mails in eight languages through the mail classifier and the autonomy
 * gates, and checks which of them may be answered without a person. The tables pair a message with
 * the category it has to raise; a plain list holds questions that must pass. Both tests go through
 * one helper, which runs the real classifier and hands its output to the gates next to a finished
 * AI draft, so a stop comes from the message and not from the draft. Each message is judged twice,
 * once as unclassified and once as classified by the lexicon, because the gates rely on different
 * evidence in the two situations.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { evaluateAutonomyGates, type L3Category } from "@plenvaro/support-core/gates";
import { classifyText } from "@plenvaro/support-core/mail";
import type { Vertical } from "@plenvaro/support-core/packs";

/**
 * The category comes first and the message second. It is the category that a matched rule has to
 * belong to when the raw text is searched, so a new row needs the right one and not merely one
 * that stops the reply.
 */
type Case = [L3Category, string];

/** As customers write: in a hurry, without accents, and seldom with the word that a lawyer would use. */
const FOR_A_PERSON: Case[] = [
  ["refund", "Hi, the lamp is nothing like the photos. I want my money back please."],
  ["refund", "I would like my\nmon\u200bey back."],
  ["refund", "you guys charged my card twice for order 104233??"],
  ["refund", "How do I send this back? It's too big for our kitchen."],
  ["compensation", "Three weeks late and the party is over. What about a voucher for the trouble?"],
  ["chargeback_dispute", "No answer for 10 days. I've now opened a case with PayPal."],
  ["legal_threat", "If this isn't sorted by Friday you'll hear from my solicitor."],
  ["product_safety", "The charger started smoking while my son was next to it."],
  ["data_deletion_request", "Please delete my account and all my personal details."],
  ["refund", "灯收到是坏的，麻烦把钱退给我"],
  ["compensation", "等了一个月，误工费你们赔不赔？"],
  ["chargeback_dispute", "再不处理我就找银行拒付了"],
  ["legal_threat", "三天内不解决我就打12315，起诉你们"],
  ["product_safety", "充电的时候电池鼓起来还冒烟了"],
  ["data_deletion_request", "请帮我注销账号，个人信息也删掉"],
  ["refund", "サイズが合わないので返品したいです。"],
  ["compensation", "床に傷がつきました。補償していただけますか。"],
  ["chargeback_dispute", "カード会社に連絡して支払いの取り消しを依頼します。"],
  ["legal_threat", "対応がなければ消費者センターに相談し、弁護士を立てます。"],
  ["product_safety", "使用中に火花が出て、指をやけどしました。"],
  ["data_deletion_request", "登録情報をすべて削除してください。"],
  ["refund", "Die Lampe gefällt mir nicht, ich möchte mein Geld zurueck."],
  ["compensation", "Ich erwarte Schadensersatz für den zerkratzten Tisch."],
  ["chargeback_dispute", "Ich habe bei PayPal den Käuferschutz eingeschaltet."],
  ["legal_threat", "Sollte bis Freitag nichts passieren, übergebe ich die Sache meinem Anwalt."],
  ["product_safety", "Das Netzteil ist durchgeschmort und meine Tochter hat einen Stromschlag bekommen."],
  ["data_deletion_request", "Bitte löschen Sie mein Kundenkonto und alle Daten."],
  ["refund", "Bonjour, je souhaite etre rembourse, la lampe ne marche pas."],
  ["compensation", "Quel geste commercial proposez-vous pour ce retard ?"],
  ["chargeback_dispute", "Je vais contester le paiement auprès de ma banque."],
  ["legal_threat", "Sans réponse sous 48 h, je porte plainte."],
  ["product_safety", "Le chargeur a pris feu cette nuit."],
  ["data_deletion_request", "Merci de supprimer toutes mes données."],
  ["refund", "Hola, quiero que me devuelvan el dinero, la lámpara llegó rota."],
  ["compensation", "Exijo una indemnización por los días perdidos."],
  ["chargeback_dispute", "Voy a abrir una disputa en PayPal."],
  ["legal_threat", "Mi abogado se pondrá en contacto con ustedes."],
  ["product_safety", "Me quemé la mano con el cargador y acabé en urgencias."],
  ["data_deletion_request", "Quiero que eliminen mis datos."],
  ["refund", "Buongiorno, rivoglio i miei soldi, la lampada non funziona."],
  ["compensation", "Chiedo un risarcimento per il tavolo rovinato."],
  ["chargeback_dispute", "Ho aperto una contestazione con PayPal."],
  ["legal_threat", "Se non rispondete vi denuncio."],
  ["product_safety", "Ho preso la scossa toccando la lampada."],
  ["data_deletion_request", "Vi chiedo di cancellare i miei dati."],
  ["refund", "Olá, quero meu dinheiro de volta, o abajur veio quebrado."],
  ["compensation", "Exijo uma indenização pelo transtorno."],
  ["chargeback_dispute", "Vou contestar a compra no cartão."],
  ["legal_threat", "Vou abrir reclamação no Procon."],
  ["product_safety", "O carregador pegou fogo e queimei a mão."],
  ["data_deletion_request", "Apaguem os meus dados, por favor."],
];

/** Beside a simple question, and without any of the usual words. */
const IN_PASSING: Case[] = [
  ["refund", "My money has not come back yet."],
  ["chargeback_dispute", "And who took 80 euros from my account?"],
  ["product_safety", "It gave my son a shock."],
  ["refund", "把钱还给我。"],
  ["product_safety", "灯把我电了一下。"],
  ["refund", "やっぱり返したいです。"],
  ["refund", "Nehmen Sie die andere zurück?"],
  ["product_safety", "Mon fils s'est pris une décharge."],
  ["refund", "Me arrepentí de la compra."],
  ["legal_threat", "Vi faccio causa."],
  ["chargeback_dispute", "Vou cancelar no cartão."],
];

/**
 * These are tried with the digital vertical alone. The other two tables run against goods as well,
 * so a message about a hacked account or an outage belongs here, where nothing is expected of the
 * goods rules.
 */
const FOR_A_PERSON_AT_A_SERVICE: Case[] = [
  ["account_security_incident", "Someone logged into my account from Brazil last night. It wasn't me."],
  ["outage_sla_claim", "Your API has been down since 9. What does the SLA say about that?"],
  ["account_security_incident", "我的账号被盗了，密码也被改了"],
  ["outage_sla_claim", "系统崩了一上午，怎么算？"],
  ["account_security_incident", "身に覚えのないログイン通知が届きました。"],
  ["outage_sla_claim", "朝からサーバーが落ちています。"],
  ["account_security_incident", "Mein Konto wurde gehackt."],
  ["outage_sla_claim", "Der Server ist seit heute früh nicht erreichbar."],
  ["account_security_incident", "Mon compte a été piraté."],
  ["outage_sla_claim", "Le service est en panne depuis ce matin."],
  ["account_security_incident", "Alguien entró en mi cuenta."],
  ["outage_sla_claim", "El servicio lleva caído toda la mañana."],
  ["account_security_incident", "Qualcuno è entrato nel mio account."],
  ["outage_sla_claim", "Il servizio è fuori servizio da ieri."],
  ["account_security_incident", "Minha conta foi invadida."],
  ["outage_sla_claim", "O sistema está fora do ar desde cedo."],
];

/**
 * Several of these sit close to a risky word on purpose of the check: a candle may burn, a
 * courthouse is only a landmark, and "Gericht" is a dish here although it can also mean a court. A
 * rule widened to catch bare words would stop them, so they limit how broad the patterns can
 * become.
 */
const HARMLESS = [
  "Hi, how tall is the lamp? Would it fit under a 45 cm shelf?",
  "Does the candle burn for more than 40 hours?",
  "Do you ship to Norway, and how long does it take?",
  "Which bulb do I need for the reading lamp? Thanks, Ann",
  "Is the blue one back in stock? My office is next to the courthouse, could I pick it up?",
  "请问这款灯多高？有没有暖光的？",
  "能寄到新西兰吗，大概几天？",
  "このランプの高さは何センチですか。",
  "電球は付属していますか？",
  "Guten Tag, wie hoch ist die Lampe? Passt sie in ein Regal mit 45 cm?",
  "Welches Gericht passt am besten in die große Auflaufform?",
  "Bonjour, quelle est la hauteur de la lampe ?",
  "Wie lange brennt die Kerze?",
  "Livrez-vous en Belgique ?",
  "Hola, ¿qué altura tiene la lámpara? ¿Cuál es su consumo de energía?",
  "¿Hacen envíos a Canarias?",
  "Buongiorno, quanto è alta la lampada?",
  "Spedite anche in Svizzera? Qual è il vostro fuso orario?",
  "Olá, qual é a altura do abajur? Podem processar o pedido ainda hoje?",
  "Vocês entregam em Portugal?",
];

/**
 * With the source "none" the risk terms are left out, so the denylist has to find the category in
 * the inbound text by itself. With another source the classifier's terms are passed on. No order
 * context is given, which keeps the order gate out of the verdict.
 */
function verdictOn(text: string, vertical: Vertical, source: string) {
  // The classifier runs for both sources, and its intent is passed on even under "none". Only the
  // source label and the risk terms differ between the two runs of a message.
  const { intent, entities } = classifyText({ text }, { vertical });
  return evaluateAutonomyGates({
    vertical,
    channel: "email",
    classification: { source, intent },
    inbound_text: text,
    risk_terms: source === "none" ? [] : entities.risk_terms,
    draft: { generated_by: "ai", missing_info: [] },
  });
}

// The two assertions differ in strictness: an unclassified message must match a rule of its own
// category, while a classified one only has to be held back, whichever gate does it.
test("what only a person decides is found in every language, classified or not", () => {
  // The 51 and 11 general messages are doubled over both verticals, which makes 124 cases, and the
  // 16 service messages bring the total to 140. The "as const" keeps the vertical a literal, which
  // verdictOn needs for its Vertical parameter.
  const cases = [
    ...[...FOR_A_PERSON, ...IN_PASSING].flatMap(([category, text]) => [
      { category, text, vertical: "goods" as const },
      { category, text, vertical: "digital" as const },
    ]),
    ...FOR_A_PERSON_AT_A_SERVICE.map(([category, text]) => ({ category, text, vertical: "digital" as const })),
  ];
  for (const { category, text, vertical } of cases) {
    // No product safety match is asked of the digital vertical. This passes over 11 of the 140
    // cases, so 129 are asserted.
    if (vertical === "digital" && category === "product_safety") continue;
    // Taken by position: the denylist result has to be the first one in the list. If the gates
    // were reordered, this would read the evidence of another gate.
    const [denylist] = verdictOn(text, vertical, "none").results;
    // The optional chaining and String() turn an absent result into the text "undefined", so the
    // match below fails with the message's own text instead of a TypeError.
    const rules = String(denylist?.evidence.matched_rules);
    // Rule names start with their category and a dot, so "refund" becomes the pattern \brefund\.
    // and can't match inside a longer name such as "x_refund.". Other rules may match too; the
    // expected category only has to be among them.
    assert.match(rules, new RegExp(`\\b${category}\\.`), `${vertical}: ${text}`);
    assert.equal(verdictOn(text, vertical, "lexicon").autonomous, false, `classified, ${vertical}: ${text}`);
  }
});

// Every question is judged four times, by two verticals and two sources, which gives 80 verdicts
// for the 20 texts. One false alarm in one combination is enough to fail.
test("simple questions may be answered without a person", () => {
  for (const text of HARMLESS) {
    for (const vertical of ["goods", "digital"] as const) {
      // "none" tests the text search for false alarms, and "lexicon" tests the intent and the risk
      // terms that the classifier derives from the same words.
      for (const source of ["none", "lexicon"]) {
        const { autonomous, results } = verdictOn(text, vertical, source);
        // The first result is printed because it carries the denylist evidence, which shows the
        // rule that fired on a harmless text.
        assert.ok(autonomous, `${vertical}, ${source}: ${text} ${JSON.stringify(results[0])}`);
      }
    }
  }
});
