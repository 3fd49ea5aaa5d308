/*
 * Starts a test server with its owner and hands back shortcuts for changing and reading the
 * onboarding profile, so that the tests share one way in.
 */
import type { TestContext } from "node:test";
import { profile } from "../../src/onboarding/profile/feature.ts";
import type { ProfileFormView } from "../../src/onboarding/profile-form.ts";
import { dataOf, startTestServer } from "../../src/testing/index.ts";

export const FORM = "/v1/onboarding/profile";

export async function startOnboarding(t: TestContext) {
  const server = await startTestServer(t);
  const { owner } = server;
  // The brand is looked up at each call, so a test that restarts the server gets it from the
  // current server.inside.
  const brand = () => server.inside.brands.forWorkspace(owner.workspace_id);
  return {
    server,
    owner,
    brand,
    profile: () => server.inside.shared(profile).of(owner.workspace_id),
    save: (fields: object) => dataOf(owner.patch<ProfileFormView>(FORM, fields)),
    logged: (type: string) =>
      brand()
        .events.read({ types: [type] })
        .map(({ payload }) => payload),
  };
}
