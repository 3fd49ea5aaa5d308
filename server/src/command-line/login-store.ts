import type { JsonFile, JsonFileForm } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";

export interface ConfirmedLogins {
  version: 1;
  /** When each tool's login was last confirmed, by the tool's id. */
  confirmed: Readonly<Record<string, string>>;
}

export const LOGINS_FORM: JsonFileForm<ConfirmedLogins> = {
  initial: { version: 1, confirmed: {} },
  parse(json) {
    if (!isRecord(json) || !isRecord(json.confirmed)) throw new Error("it lists no confirmed logins");
    const times = Object.entries(json.confirmed).filter((entry): entry is [string, string] => {
      return typeof entry[1] === "string";
    });
    return { version: 1, confirmed: Object.fromEntries(times) };
  },
};

/** Which tools somebody has signed in to. */
export class PlatformCliLoginStore {
  private readonly file: JsonFile<ConfirmedLogins>;

  constructor(file: JsonFile<ConfirmedLogins>) {
    this.file = file;
  }

  confirmedAt(cli_id: string): string | undefined {
    return new Map(Object.entries(this.file.read().confirmed)).get(cli_id);
  }

  /** Without a time, the tool counts as signed out. */
  set(cli_id: string, at?: string): void {
    const { [cli_id]: _, ...others } = this.file.read().confirmed;
    this.file.write({ version: 1, confirmed: at === undefined ? others : { ...others, [cli_id]: at } });
  }
}
