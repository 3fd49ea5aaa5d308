/*
 * Measures what the tool pipeline adds to an MCP call. Preparation connects two clients to the
 * same kind of reference server over stdio: the plugin inside a `Context`, and the plain SDK
 * client. Floor and work then make the same number of `echo` calls with the same arguments, one
 * after the other. Startup lies outside the race, and `end` releases both clients and the
 * temporary home.
 */
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import Credentials from "@quorvane-ai/kiv-credentials-local";
import * as mcpClient from "@quorvane-ai/kiv-mcp-client";
import { referenceServer } from "@quorvane-ai/kiv-mcp-client/testing";
import Subprocess from "@quorvane-ai/kiv-subprocess-local";
import { SystemPrompt } from "@quorvane-ai/kiv-system-prompt";
import { ToolsService } from "@quorvane-ai/kiv-tools";
import { Context } from "@quorvane-ai/trellon";
import type { Measure } from "../measure.ts";

const CALLS = 200;
const ARGUMENTS = { message: "Hello" };

export const measures: Measure[] = [
  {
    name: "an MCP call through the tool pipeline, against the library's own client",
    limit: 2,
    async prepare() {
      const home = await mkdtempDisposable(join(tmpdir(), "bench-mcp-"));
      const root = new Context();
      for (const service of [SystemPrompt, ToolsService, Subprocess]) await root.plugin(service);
      await root.plugin(Credentials, { filename: join(home.path, "credentials.yml"), watch: false });
      await root.plugin(mcpClient, { serverName: "s", ...referenceServer, failOnStartupError: true });
      const client = new Client({ name: "floor", version: "1" });
      await client.connect(new StdioClientTransport({ ...referenceServer, stderr: "ignore" }));
      // The tool's name joins the `serverName` given to the plugin, `s`, with the server's own
      // tool `echo`. Whoever changes the one has to change the other.
      const call = {
        type: "tool-call",
        id: ToolCallId("c"),
        name: "mcp__s__echo",
        arguments: JSON.stringify(ARGUMENTS),
      } as const;
      // Nobody keeps the controller, so this signal never aborts.
      const { signal } = new AbortController();
      return {
        async floor() {
          for (let count = 0; count < CALLS; count += 1) await client.callTool({ name: "echo", arguments: ARGUMENTS });
        },
        async work() {
          for (let count = 0; count < CALLS; count += 1) {
            const { results } = await root.tools.execute({ calls: [call], signal });
            // The comparison with `false` also catches a missing result: with empty `results` the
            // left side is undefined, and the round fails instead of counting as a fast one.
            if (results[0]?.result.isError !== false) throw new Error("the call failed");
          }
        },
        end: () => Promise.all([client.close(), root.fiber.dispose(), home.remove()]),
      };
    },
  },
];
