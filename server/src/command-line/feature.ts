/*
 * Registers the command-line tools with the server while loading as little as possible: the
 * implementation is imported when the function that start returns is first called, and the route
 * modules when routes are asked for. The import from command-line.ts above is of a type only,
 * which keeps it so.
 */
import type { Route } from "@plenvaro/api";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import type { CommandLine } from "./command-line.ts";

export const LOGINS_FILE = "platform-cli.json";
export const HOMES_DIRECTORY = "command-line/";

export type OpenCommandLine = () => Promise<CommandLine>;

/** The platforms' official command-line tools: installed for this server alone, signed in to, and run. */
export const commandLine: Feature<undefined, OpenCommandLine> = defineFeature<undefined, OpenCommandLine>({
  name: "command-line",
  files: { [LOGINS_FILE]: { of: "machine" }, [HOMES_DIRECTORY]: { of: "machine", holds: "browser-profile" } },
  start(server) {
    // Holds the promise and not its result, so callers that come during the import share one
    // CommandLine, with one runner and one login store.
    let opened: Promise<CommandLine> | undefined;
    return () => (opened ??= import("./command-line.ts").then(({ openCommandLine }) => openCommandLine(server)));
  },
  paths: ["/v1/command-line-tools"],
  async routes(_moduleOf, server): Promise<Route[]> {
    const { commandLineToolRoutes } = await import("@plenvaro/api/routes/upkeep/command-line-tools");
    const { createCliToolsPort } = await import("./tools-port.ts");
    return commandLineToolRoutes(createCliToolsPort(server.shared(commandLine)));
  },
});
