import { objectOf, parseObject, textOf } from "../json-members.ts";

const AUTH_CLAIM = "https://api.openai.com/auth";

/** The account that an access token was issued for. The token isn't verified: that is for the provider to do. */
export function chatgptAccountIdOf(token: string): string | undefined {
  const claims = parseObject(Buffer.from(token.split(".")[1] ?? "", "base64url").toString());
  return textOf(objectOf(claims?.[AUTH_CLAIM]).chatgpt_account_id) || undefined;
}

export function subscriptionHeaders(token: string): Record<string, string> {
  const account = chatgptAccountIdOf(token);
  return { authorization: `Bearer ${token}`, ...(account !== undefined && { "chatgpt-account-id": account }) };
}
