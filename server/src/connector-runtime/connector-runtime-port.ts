/*
 * Lets the API's routes view and change the connector runtime. Each call opens the runtime afresh.
 * Install, cancel, rollback and remove go through `change`, which answers with the view after the
 * act, while the OAuth callback is passed on to the runtime and its page handed back.
 */
import { ApiError } from "@plenvaro/api";
import type { ConnectorRuntimePort, ConnectorRuntimeView } from "@plenvaro/api/routes/upkeep/connector-runtime";
import { LocalRuntimeError } from "@plenvaro/connect-adapter/runtime";
import type { ConnectorRuntime, InstalledRuntime } from "./connector-runtime.ts";
import type { OpenConnectorRuntime } from "./feature.ts";

/** The others speak of the connection that the page came over. */
const PAGE_HEADERS = ["content-type", "cache-control", "content-security-policy", "referrer-policy"];

export function createConnectorRuntimePort(open: OpenConnectorRuntime): ConnectorRuntimePort {
  const change = async (act: (installed: InstalledRuntime) => unknown): Promise<ConnectorRuntimeView> => {
    const runtime = await open();
    // `installed` is missing when the runtime is run elsewhere, so every change ends here as a
    // conflict.
    if (!runtime.installed) throw new ApiError("conflict", "连接器由别处运行，这台服务器管不了它");
    try {
      await act(runtime.installed);
    } catch (error) {
      if (!(error instanceof LocalRuntimeError)) throw error;
      // Only `not_installed` becomes `not_found`; other runtime errors become conflicts. Errors of
      // another kind pass through unchanged.
      throw new ApiError(error.code === "not_installed" ? "not_found" : "conflict", error.message, { cause: error });
    }
    return viewOf(runtime);
  };

  return {
    view: async () => viewOf(await open()),
    install: () =>
      change(async ({ installer, supervise }) => {
        // Supervision begins only once the installation has succeeded. If `install` throws,
        // `supervise` isn't called.
        await installer.install();
        supervise();
      }),
    cancel: () => change(({ installer }) => installer.cancel()),
    rollback: () => change(({ installer }) => installer.rollback()),
    async callback(search) {
      const { access } = await open();
      // A runtime that can't be reached gives undefined here, and the person gets a 409 page
      // instead of a failed request.
      const page = await access.fetchImpl(`${access.baseUrl()}/oauth/callback${search}`).catch(() => undefined);
      if (!page) return new Response("连接器没有在运行。回工作台看看它的状态，再重新连接。", { status: 409 });
      // A listed header that the page lacks is sent as an empty string.
      const headers = PAGE_HEADERS.map((name): [string, string] => [name, page.headers.get(name) ?? ""]);
      return new Response(await page.text(), { status: page.status, headers });
    },
    remove: () => change(({ installer }) => installer.remove()),
  };
}

async function viewOf({ status, installed }: ConnectorRuntime): Promise<ConnectorRuntimeView> {
  // What is undefined here is left out of the view, not sent as an empty field.
  const current = installed?.current();
  const job = installed?.installer.job();
  const last_error = installed?.supervisor()?.last_error;
  return {
    status: await status(),
    external: installed === undefined,
    ...(current && { version: current.version }),
    ...(current?.previous && { previous: current.previous }),
    ...(job && { job }),
    ...(last_error && { last_error }),
  };
}
