import type { BrowserGrant } from "@plenvaro/contracts/runs";

/** The brand's browser, with the policy that says what a role may do in it. */
export interface RunBrowser {
  grantOf(asked: { role_id: string; browser_scope: readonly string[]; doc_platforms: string[] }): BrowserGrant;
}

export async function runBrowserFor(sources: {
  browser: (() => Promise<RunBrowser | undefined>) | undefined;
  docPlatforms: (() => Promise<string[]>) | undefined;
  role_id: string;
  browser_scope: readonly string[];
}): Promise<BrowserGrant> {
  const { role_id, browser_scope } = sources;
  const browser = await sources.browser?.();
  if (!browser) return { open: false };
  // Without the platforms the grant is narrower, which is no reason to fail a run.
  const doc_platforms = (await sources.docPlatforms?.().catch(() => undefined)) ?? [];
  return browser.grantOf({ role_id, browser_scope, doc_platforms });
}
