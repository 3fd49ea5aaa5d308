import { credentialRef } from "@quorvane-ai/kiv-credentials";
import type { Context } from "@quorvane-ai/trellon";
import { type ClientConfig, CREDENTIAL_TEMPLATE, mapTransportTexts } from "./config.ts";
import { describeError, McpLocalError } from "./errors.ts";

const MASK = "[redacted]";
/** A line of a credential that is shorter says nothing by itself, as the braces of a JSON key don't. */
const MIN_MASKED_LINE = 8;

/** One server's place in the harness: it puts the server's credentials in, and keeps them out of all that is said. */
export class ServerSite {
  readonly ctx: Context;
  /** As it was written, with its templates. */
  readonly config: ClientConfig;
  readonly label: string;
  /** The longest first. Replaced credentials stay, since a server may still repeat them. */
  private secrets: readonly string[] = [];

  constructor(ctx: Context, config: ClientConfig) {
    this.ctx = ctx;
    this.config = config;
    this.label = `mcp-client(${config.serverName})`;
  }

  /** The configuration with the present credentials in it. Fails with MCP_CREDENTIAL_MISSING for one that isn't there. */
  async expand(): Promise<ClientConfig> {
    const { config } = this;
    if (!config.expandTemplates) return config;
    const path = `servers.${config.serverName}`;
    const values = new Map<string, string | undefined>();
    mapTransportTexts(config, path, (text) => {
      for (const [, name = ""] of text.matchAll(CREDENTIAL_TEMPLATE)) values.set(name, undefined);
      return text;
    });
    for (const name of values.keys()) {
      const value = (await this.ctx.credentials.resolve(credentialRef(name)))?.value;
      values.set(name, value);
      if (value) this.conceal(value);
    }
    return mapTransportTexts(config, path, (text, where) => resolveTemplateString(text, where, values));
  }

  redact(text: string): string {
    return this.secrets.reduce((masked, secret) => masked.replaceAll(secret, MASK), text);
  }

  diagnose(error: unknown): string {
    return this.redact(describeError(error));
  }

  log(level: "debug" | "warn", text: string): void {
    this.ctx.logger[level]("%s", `${this.label}: ${this.redact(text)}`);
  }

  private conceal(value: string): void {
    const lines = value.split(/\r?\n/).filter((line) => line.trim().length >= MIN_MASKED_LINE);
    const forms = [value, encodeURIComponent(value.toWellFormed()), JSON.stringify(value).slice(1, -1), ...lines];
    this.secrets = [...new Set([...this.secrets, ...forms])].sort((a, b) => b.length - a.length);
  }
}

function resolveTemplateString(text: string, where: string, values: ReadonlyMap<string, string | undefined>): string {
  return text.replace(CREDENTIAL_TEMPLATE, (template, name: string) => {
    const value = values.get(name);
    if (value !== undefined) return value;
    throw new McpLocalError(
      `${where}: credential "${name}" is not configured — store it through the credential seam or remove the ${template} template`,
      "MCP_CREDENTIAL_MISSING",
    );
  });
}
