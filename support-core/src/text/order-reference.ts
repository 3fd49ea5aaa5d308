import { anyOf, inOrder, normalizedTextOf } from "@plenvaro/contracts/text";

const MARKETPLACE_ORDER = /(?<![\d-])\d{3}-\d{7}-\d{7}(?![\d-])/;
const ORDER_WORD = anyOf(
  /\b(?:order|purchase|commande|bestell(?:ung(?:s?-?)?)?|auftrags?|pedido|ordine|encomenda)/,
  /订单|訂單|单号|注文/,
);
const NUMBER_WORD = anyOf(
  /\s?(?:id|no\.?|nr\.?|n[°ºo]\.?|num(?:ber|[eé]ro|ero)?\.?|n[uú]mero|nummer|ref(?:erence)?\.?)(?![a-z])/,
  /编号|編號|番号|号码?|號碼?/,
);
const COPULA = /(?:\s?(?:is|was|ist|lautet|es|est|[eè]|[eé]|是|为|為|は)(?![a-z]))?[\s:：#]{0,4}/;
const CODE = /([a-z]{0,6}-?\d[\da-z]{0,20}(?:-[\da-z]{1,20}){0,3})(?![\w%])/;

/** In the order in which they are trusted. */
const FORMS = [
  // "order number: LX-2041", "Bestellnummer 4711", "订单号：20240501"
  inOrder(ORDER_WORD, NUMBER_WORD, COPULA, CODE),
  inOrder(ORDER_WORD, /\s?[:：#]{1,2}\s?#?/, CODE),
  // A short number after the bare word is an amount: "to order 500 lamps".
  inOrder(ORDER_WORD, /\s?(\d{5,20})(?![\w%])/),
  /(?<![\w&/])#\s?([a-z]{0,6}-?\d{3,20})(?!\w)/i,
];

/** The order that a text names, as it writes it; without the "#" in front. */
export function findOrderReference(text: string): string | undefined {
  const words = normalizedTextOf(text);
  const marketplace = MARKETPLACE_ORDER.exec(words);
  if (marketplace) return marketplace[0];
  return FORMS.map((form) => form.exec(words)?.[1]).find((reference) => reference !== undefined);
}
