import { listOf, recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import type { ErrorCode } from "../../protocol.ts";
import { type Account, bearer, type OAuthAuth, type Provider } from "../provider.ts";

const EMAIL_SCOPE = "https://www.googleapis.com/auth/userinfo.email";

export function googleAuth(...scopes: string[]): OAuthAuth {
  return {
    type: "oauth2",
    issuer: "https://accounts.google.com",
    authorizationUrl: "https://accounts.google.com/o/oauth2/v2/auth",
    tokenUrl: "https://oauth2.googleapis.com/token",
    revocationUrl: "https://oauth2.googleapis.com/revoke",
    scopes,
    // Google gives a refresh token only when it asks the person.
    authorizationParameters: { access_type: "offline", prompt: "consent select_account" },
  };
}

/** A Google service whose data are read by the features that need them. */
function dataService(service: string, displayName: string, scope: string): Provider {
  return {
    service,
    displayName,
    auth: googleAuth(scope, EMAIL_SCOPE),
    headersFor: bearer,
    failureOf: googleFailure,
    async profileOf(account: Account) {
      const address = "https://openidconnect.googleapis.com/v1/userinfo";
      // The client's owner may ask for other scopes, without the one that tells the address.
      const email = textOf(recordOf(await account.request(address).catch(() => undefined)).email);
      return email ? { accountId: email, displayName: email } : {};
    },
    actions: [],
  };
}

export const googleAnalytics = dataService(
  "google_analytics",
  "Google Analytics",
  "https://www.googleapis.com/auth/analytics.readonly",
);

export const googleSearchConsole = dataService(
  "google_search_console",
  "Google Search Console",
  "https://www.googleapis.com/auth/webmasters.readonly",
);

const SPENT = new Set(["rateLimitExceeded", "userRateLimitExceeded", "dailyLimitExceeded", "quotaExceeded"]);

/** Google answers 403 to a request that came too soon, as to one that the person never allowed. */
export function googleFailure(status: number, body: unknown): ErrorCode | undefined {
  if (status !== 403) return undefined;
  const { errors, details } = recordOf(recordOf(body).error);
  const reasons = [...recordsOf(errors), ...recordsOf(listOf(details))].map(({ reason }) => textOf(reason));
  if (reasons.some((reason) => SPENT.has(reason))) return "rate_limited";
  const isScopeMissing = reasons.some((reason) => /^insufficientPermissions$|SCOPE_INSUFFICIENT$/.test(reason));
  return isScopeMissing ? "scope_missing" : undefined;
}
