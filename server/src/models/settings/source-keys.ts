import { ApiError } from "@plenvaro/api";
import type { Brand } from "../../assembly/brand.ts";
import type { ProviderConfig } from "./settings-document.ts";

type Addressed = Pick<ProviderConfig, "id" | "base_url">;

export function originOf(base_url: string): string | undefined {
  return URL.parse(base_url)?.origin;
}

/**
 * The keys of a brand's sources. Each is stored with the origin that it was given for and counts for no other, so
 * neither a crash between the two writes nor an edited or imported settings file can send it elsewhere.
 */
export class SourceKeys {
  private readonly brand: Pick<Brand, "secrets" | "server">;

  constructor(brand: Pick<Brand, "secrets" | "server">) {
    this.brand = brand;
  }

  keyOf({ id, base_url }: Addressed): string | undefined {
    const fields = this.stored(id);
    return fields?.origin === originOf(base_url) ? fields?.api_key : undefined;
  }

  /** Stores the key, unless `write` throws. */
  putWith({ id, base_url }: Addressed, api_key: string, write: () => void): void {
    const { secrets } = this.brand;
    if (!secrets.available)
      throw new ApiError("key_missing", "这台服务器没有秘密库，存不了 key：先设置 PLENVARO_SECRETS_KEY");
    const before = this.stored(id);
    secrets.put(secretIdOf(id), { api_key, origin: originOf(base_url) ?? "" });
    try {
      write();
    } catch (error) {
      if (before) secrets.put(secretIdOf(id), before);
      else this.remove(id);
      throw error;
    }
  }

  remove(id: string): void {
    if (this.brand.secrets.available) this.brand.secrets.remove(secretIdOf(id));
  }

  private stored(id: string): Record<string, string> | undefined {
    const { secrets, server } = this.brand;
    try {
      return secrets.available ? secrets.get(secretIdOf(id)) : undefined;
    } catch (error) {
      // The other sources go on working, and this one shows that it needs its key again.
      server.report(`The key of the model source "${id}" can't be read`, error);
      return undefined;
    }
  }
}

function secretIdOf(source_id: string): string {
  return `model:${source_id}`;
}
