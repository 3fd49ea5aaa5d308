/*
 * Connects a Meta account over OAuth with a bearer token and reads its id and name; it offers no
 * actions.
 */
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { bearer, type Provider } from "./provider.ts";

/**
 * The version stands in `authorizationUrl` as well, so change both together.
 */
const GRAPH_URL = "https://graph.facebook.com/v24.0";

export const meta: Provider = {
  service: "meta",
  displayName: "Meta",
  auth: {
    type: "oauth2",
    issuer: "https://www.facebook.com",
    authorizationUrl: "https://www.facebook.com/v24.0/dialog/oauth",
    tokenUrl: `${GRAPH_URL}/oauth/access_token`,
    scopes: ["ads_read", "business_management"],
  },
  headersFor: bearer,
  async profileOf(account) {
    // A further field has to be named in `fields` before it can be read here.
    const { id, name } = recordOf(await account.request(`${GRAPH_URL}/me`, { query: { fields: "id,name" } }));
    return { accountId: textOf(id), displayName: textOf(name) };
  },
  actions: [],
};
