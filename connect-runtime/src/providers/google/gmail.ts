/*
 * Joins the Gmail actions with Google's OAuth settings and its reading of failures into one
 * provider.
 */
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { bearer, type Provider } from "../provider.ts";
import { googleAuth, googleFailure } from "./google.ts";
import { GMAIL_ACTIONS, GMAIL_SCOPE, GMAIL_URL } from "./gmail-actions.ts";

export const gmail: Provider = {
  service: "gmail",
  displayName: "Gmail",
  auth: googleAuth(GMAIL_SCOPE),
  headersFor: bearer,
  failureOf: googleFailure,
  // Gmail's own profile tells the address, so the mail scope is enough here.
  async profileOf(account) {
    const address = textOf(recordOf(await account.request(`${GMAIL_URL}/profile`)).emailAddress);
    return { accountId: address, displayName: address };
  },
  actions: GMAIL_ACTIONS,
};
