import type { Context } from "@quorvane-ai/trellon";
import { type ClientConfig, CREDENTIAL_TEMPLATE, credentialRefsOf, mapTransportTexts } from "./config.ts";
import { describeError, McpLocalError } from "./errors.ts";
import { formsOf, placedSecrets } from "./secret-forms.ts";

const MASK = "[redacted]";
/** A refusal can quote a whole web page. */
const MAX_DIAGNOSTIC_LENGTH = 4096;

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
    const expanded = this.config.expandTemplates ? await this.withCredentials() : this.config;
    for (const secret of placedSecrets(expanded)) this.conceal(secret);
    return expanded;
  }

  redact(text: string): string {
    return this.secrets.reduce((masked, secret) => masked.replaceAll(secret, MASK), text);
  }

  diagnose(error: unknown): string {
    // Cut after the masking, which wouldn't recognise half a credential.
    const text = this.redact(describeError(error));
    return text.length > MAX_DIAGNOSTIC_LENGTH ? `${text.slice(0, MAX_DIAGNOSTIC_LENGTH).toWellFormed()}…` : text;
  }

  log(level: "debug" | "warn", text: string): void {
    this.ctx.logger[level]("%s", `${this.label}: ${this.redact(text)}`);
  }

  private async withCredentials(): Promise<ClientConfig> {
    const { config } = this;
    const values = new Map<string, string | undefined>();
    for (const ref of credentialRefsOf(config)) {
      const value = (await this.ctx.credentials.resolve(ref))?.value;
      values.set(ref, value);
      if (value) this.conceal(value);
    }
    const path = `servers.${config.serverName}`;
    return mapTransportTexts(config, path, (text, where) => resolveTemplateString(text, where, values));
  }

  private conceal(value: string): void {
    this.secrets = [...new Set([...this.secrets, ...formsOf(value)])].sort((a, b) => b.length - a.length);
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
