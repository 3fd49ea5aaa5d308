/*
 * Finds out whether a question belongs before or after a purchase. stageOfQuestion judges by
 * wording and compares two sets of phrases, each tested against the whole question, while stageIn
 * accepts a stage that is already named, in a value of any type.
 */
import { anyOf } from "@plenvaro/contracts/text";
import type { Stage } from "../knowledge-candidate.ts";

// A card of one stage is kept from replies to the other, so only a clear wording counts.

const BOUGHT = anyOf(
  /\b(?:my|the) (?:order|package|parcel|subscription|purchase)\b|\bi (?:just |already )?(?:bought|ordered|purchased|received|paid)\b|\b(?:arrived|came) (?:broken|damaged|late)\b/,
  /我(?:的(?:订单|快递|包裹)|买了|买的|收到|下单|付了|已经买)|(?:已经?|刚)(?:下单|付款|收到|签收)|订单(?:号|状态|到哪)|没收到/,
  /注文した|購入した|買った|届い[たて]|届かない|届きません/,
  /\bmeine? (?:bestellung|paket)\b|\b(?:bestellt|gekauft|erhalten) habe\b|\b(?:habe ich|ich habe)\b.{0,30}\b(?:bestellt|gekauft|erhalten)\b/,
  /\b(?:ma commande|mon colis)\b|\bj['’]ai (?:commandé|acheté|reçu)\b/,
  /\b(?:mi pedido|mi paquete|he comprado|compré|he recibido|recibí)\b|\b(?:mio ordine|mio pacco|ho (?:comprato|ordinato|ricevuto))\b/,
  /\b(?:meu pedido|minha encomenda|comprei|recebi)\b/,
);
/**
 * Needs a phrase of intent, not just the verb: "can i order two?" matches neither set and gets no
 * stage.
 */
const BUYING = anyOf(
  /\bbefore (?:i |we )?(?:buy|buying|order|ordering|purchas)|\b(?:thinking of|considering|want to|going to|like to) (?:buy|order|purchas)|\bwhich (?:one|size|model|plan) should i\b|\b(?:in stock|free trial|discount code)\b/,
  /(?:想|准备|打算|要)(?:买|购买|下单)|买之前|下单前|有货吗|有现货|哪[款个]适合|有优惠吗|试用/,
  /購入前|購入を検討|買う前|在庫はあり/,
  /\bvor dem kauf\b|\b(?:kaufen|bestellen) (?:möchte|will)\b|\bauf lager\b/,
  /\bavant (?:d['’]acheter|de commander)\b|\bje (?:voudrais|souhaite) (?:acheter|commander)\b|\ben stock\b/,
  /\bantes de comprar\b|\bquiero comprar\b|\bprima di (?:comprare|acquistare|ordinare)\b|\bvorrei (?:comprare|acquistare)\b|\bquero comprar\b|\bem (?:estoque|stock)\b/,
);

/** Whether only customers who have bought ask this, or only those who haven't. Nothing where both may. */
export function stageOfQuestion(question: string): Stage | undefined {
  const [bought, buying] = [BOUGHT.test(question), BUYING.test(question)];
  // Equal means both or neither. "i received my order, which size should i get next?" matches both
  // sets, so the wording settles nothing.
  if (bought === buying) return undefined;
  return bought ? "postsales" : "presales";
}

/**
 * Compares exactly, so "Presales" or a number gives undefined and the caller can fall back on
 * another source.
 */
export function stageIn(value: unknown): Stage | undefined {
  return value === "presales" || value === "postsales" || value === "both" ? value : undefined;
}
