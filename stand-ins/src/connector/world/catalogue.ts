import type { StandInAction } from "./action.ts";
import { AUDIENCE_ACTIONS } from "./actions/audience.ts";
import { MAIL_ACTIONS } from "./actions/mail.ts";
import { ORDER_ACTIONS } from "./actions/orders.ts";
import { PRODUCT_ACTIONS } from "./actions/products.ts";

/** What can be done in the world: its shop, its mail, its mailing list and its WhatsApp number. */
export function actionCatalog(): StandInAction[] {
  return [...ORDER_ACTIONS, ...PRODUCT_ACTIONS, ...MAIL_ACTIONS, ...AUDIENCE_ACTIONS];
}
