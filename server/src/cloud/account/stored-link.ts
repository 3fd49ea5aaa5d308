import type { CloudAccountView } from "@plenvaro/api/routes/cloud/account";
import { CLOUD_TOKEN_SECRET_ID } from "../../assembly/cloud-link.ts";
import type { BrandSecrets } from "../../secrets/brand-secrets.ts";
import type { SecretFields } from "../../secrets/secret-store.ts";

/** What a brand's vault keeps of its link. All of it is text. */
export interface StoredLink {
  token: string;
  email: string;
  org_id: string;
  org_name: string;
  expires_at: string;
  scopes: string;
  linked_at: string;
}

/** A brand counts as linked exactly while its token can be read. */
export function storedLink(secrets: BrandSecrets): StoredLink | undefined {
  const fields = secrets.available ? readable(secrets) : undefined;
  if (!fields?.token) return undefined;
  const { token, email = "", org_id = "", org_name = "", expires_at = "", scopes = "", linked_at = "" } = fields;
  return { token, email, org_id, org_name, expires_at, scopes, linked_at };
}

export function accountView(link: StoredLink | undefined): CloudAccountView {
  if (!link) return { linked: false };
  const { email, org_id, org_name, expires_at, linked_at } = link;
  return {
    linked: true,
    email,
    organization: { id: org_id, name: org_name },
    ...(expires_at && { expires_at }),
    ...(linked_at && { linked_at }),
  };
}

function readable(secrets: BrandSecrets): SecretFields | undefined {
  try {
    return secrets.get(CLOUD_TOKEN_SECRET_ID);
  } catch {
    // It was sealed with another key. Whoever uses the link reports that; here a new one can take its place.
    return undefined;
  }
}
