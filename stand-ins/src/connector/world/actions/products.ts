/*
 * Changes a product's price or status and creates discount codes. Input is checked before the
 * first write, so a refused call changes no product and adds no discount. Publishing and
 * unpublishing share `setStatus` and differ only in the status passed. Product changes report the
 * value before and after, along with the version from `bumpVersion`.
 */
import { recordOf } from "@plenvaro/contracts/lenient";
import { StandInError } from "../../../stand-in-error.ts";
import { type ActionContext, type ActionInput, type StandInAction, writing } from "../action.ts";
import { optionalList, requiredNumber, requiredText } from "../inputs.ts";
import { bumpVersion, productOf } from "../state.ts";

export const PRODUCT_ACTIONS: readonly StandInAction[] = [
  writing("shopify.change_product_price", (input, { state }) => {
    const product = productOf(state, requiredText(input, "productId"));
    const prices = (optionalList(input, "variants") ?? []).map((variant) => recordOf(variant).price);
    // The first variant with a filled-in price decides for the whole product, and later ones are
    // ignored: prices of undefined, "" and "12.50" give 12.5.
    const given = prices.find((price) => price !== undefined && price !== null && price !== "");
    const price = typeof given === "string" ? Number(given) : given;
    // Text that is no number has become NaN by now and is refused like a missing price. Blank text
    // such as " " becomes 0 and falls to the next check.
    if (typeof price !== "number" || !Number.isFinite(price)) {
      throw new StandInError("invalid_input", "variants 里要有一个带 price 的变体");
    }
    if (price <= 0) throw new StandInError("invalid_input", "价格必须为正");
    const before = product.price;
    product.price = price;
    return { product_id: product.id, before, after: price, record_version: bumpVersion(product) };
  }),

  writing("shopify.publish_product", (input, ctx) => setStatus(input, ctx, "active")),
  writing("shopify.unpublish_product", (input, ctx) => setStatus(input, ctx, "draft")),

  writing("shopify.create_discount", (input, { state, nextId, now }) => {
    const code = requiredText(input, "code");
    const percentage = requiredNumber(input, "percentage");
    if (percentage <= 0 || percentage > 100) throw new StandInError("invalid_input", "折扣百分比必须在 (0, 100]");
    // Codes are compared exactly, so "SAVE10" and "save10" can both exist.
    if (state.discounts.some((discount) => discount.code === code)) {
      throw new StandInError("conflict", `折扣码已存在：${code}`, { code });
    }
    const discount = { id: nextId("disc"), code, percentage, created_at: now };
    state.discounts.push(discount);
    return { ...discount };
  }),
];

function setStatus(input: ActionInput, { state }: ActionContext, status: string): unknown {
  // The present status is not checked: publishing an active product succeeds, with `before` equal
  // to `after`, and still calls `bumpVersion`.
  const product = productOf(state, requiredText(input, "id"));
  const before = product.status;
  product.status = status;
  return { product_id: product.id, before, after: status, record_version: bumpVersion(product) };
}
