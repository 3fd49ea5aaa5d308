/*
 * Connects a Feishu account over OAuth with a bearer token and reads whose account it is; it
 * offers no actions.
 */
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { bearer, type Provider } from "./provider.ts";

const API_URL = "https://open.feishu.cn/open-apis/authen";

export const feishu: Provider = {
  service: "feishu",
  displayName: "飞书",
  auth: {
    type: "oauth2",
    issuer: "https://accounts.feishu.cn",
    authorizationUrl: "https://accounts.feishu.cn/open-apis/authen/v1/authorize",
    tokenUrl: `${API_URL}/v2/oauth/token`,
    // Without the first, Feishu gives no refresh token.
    scopes: ["offline_access", "minutes:minutes:readonly"],
    takesJson: true,
  },
  headersFor: bearer,
  async profileOf(account) {
    // The user's facts sit under `data` in the answer, so it is unwrapped twice: the answer first,
    // then `data`.
    const { open_id, name } = recordOf(recordOf(await account.request(`${API_URL}/v1/user_info`)).data);
    return { accountId: textOf(open_id), displayName: textOf(name) };
  },
  actions: [],
};
