/*
 * Ties the terminal to the server: its directories, the one tool with its schema and audience, and
 * the event it listens to. Tool calls and decided cards both go to the object that `install`
 * makes.
 */
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { tierOf } from "../assembly/tier.ts";
import type { TerminalTool } from "./terminal-tool.ts";

export const TERMINAL_DIRECTORY = "terminal/";
export const TOOLS_DIRECTORY = "tools/";

/** Shell commands of agents on the person's own computer. One that would write outside its directory waits for a card. */
export const terminal: Feature<TerminalTool> = defineFeature<TerminalTool>({
  name: "terminal",
  files: { [TERMINAL_DIRECTORY]: { of: "machine" }, [TOOLS_DIRECTORY]: { of: "machine" } },
  // The import happens only at install, so reading this declaration doesn't load the tool's code;
  // the type import above is gone at run time.
  install: async (brand) => (await import("./terminal-tool.ts")).createTerminalTool(brand),
  tools: { run_terminal: (module, call) => module.run(call) },
  offers: {
    run_terminal: {
      definition: {
        description:
          "在这台电脑上、这个品牌的工作目录里执行一条 shell 命令。要改动工作目录以外的文件时，会先出卡请主人允许。",
        input_schema: {
          type: "object",
          properties: {
            command: { type: "string" },
            timeout_seconds: { type: "number", description: "默认 60，最多 600" },
          },
          required: ["command"],
        },
      },
      // The owner's role needs no capability, any other role does.
      isFor: ({ id, capabilities }) => id === OWNER_ROLE_ID || capabilities.includes("terminal"),
      isServed: (server) => tierOf(server) === "local",
    },
  },
  listeners: { "approval.decided": (module, event) => module.onDecided(event) },
});
