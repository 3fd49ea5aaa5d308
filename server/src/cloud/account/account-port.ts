/*
 * Connects a brand's cloud account to its secrets, the cloud's address and the work that follows a
 * change of link. Each change updates the model settings from the price list; a first link also
 * logs an event, aligns the owner's email and passes links to sibling brands. A new brand takes
 * the opposite way and asks linked siblings for one. The port at the end adapts the account to the
 * API routes.
 */
import { holdsOwnerRole } from "@plenvaro/api";
import type { CloudAccountPort, CloudLogin } from "@plenvaro/api/routes/cloud/account";
import type { Actor } from "@plenvaro/contracts";
import { parseHostedEnv } from "@plenvaro/contracts/cloud/hosted-env";
import type { Brand } from "../../assembly/brand.ts";
import { cloudBaseOf, cloudFetchOf, cloudLinkIn } from "../../assembly/cloud-link.ts";
import { models } from "../../models/feature.ts";
import { alignOwnerEmail } from "../../organizations/index.ts";
import { brandSecrets } from "../../secrets/brand-secrets.ts";
import { cloudAnswer, NO_CLOUD_ANSWER } from "../cloud-answer.ts";
import type { CloudPort } from "../cloud-port.ts";
import { refreshPriceList } from "../price-list.ts";
import { cloud as feature } from "../feature.ts";
import { CloudAccount } from "./account.ts";
import type { PendingLinks } from "./pending-links.ts";

const OTP_PATH = "/v1/cloud/auth/otp/verify";
const PASSWORD_PATH = "/v1/cloud/auth/password";
const ACTOR = { kind: "system", id: "cloud-account" } as const;

/** The account of one brand, with all that follows when it is linked. */
export function createCloudAccount(brand: Brand, cloud: CloudPort): CloudAccount {
  const { server, clock, secrets, disposal: signal } = brand;
  const account = new CloudAccount({
    workspace_id: brand.id,
    clock,
    secrets,
    // Lets the account store a link in a sibling brand's secrets, which `ensureBrandToken` needs.
    secretsOf: (workspace_id) => brandSecrets(server.secrets, workspace_id),
    localBaseUrl: () => server.baseUrl(),
    isHosted: parseHostedEnv(server.env) !== undefined,
    async ask(path, call, token) {
      const base = cloudBaseOf(server);
      // Without a cloud address no request is made. The account recognises this constant and
      // reports a conflict, not a failed connection.
      if (base === undefined) return NO_CLOUD_ANSWER;
      const link = { base, ...cloudFetchOf(server), ...(token !== undefined && { token }) };
      // The signal comes last, so disposing of the brand ends its calls whatever the call itself
      // carried.
      return cloudAnswer(link, path, { ...call, signal });
    },
    async onChange({ isNew }) {
      try {
        const { settings } = await brand.use(models);
        settings.followCloudLink(await refreshPriceList(brand, cloud));
        // False after a renewal or an unlinking, so neither logs a new link nor shares one.
        if (isNew) await onLinked(brand, account);
      } catch (error) {
        // The link itself stands, or is gone.
        server.report(`after the cloud link of ${brand.id} has changed`, error);
      }
    },
  });
  return account;
}

async function onLinked(brand: Brand, account: CloudAccount): Promise<void> {
  const { server, events } = brand;
  events.append({ type: "cloud.account_linked", actor: ACTOR, payload: {} });
  const owner_id = brand.anchor()?.person_id;
  // The event is logged even without an anchor person, but the email and the sibling brands need
  // one.
  if (owner_id === undefined) return;
  const options = {
    cloudEmail: async () => account.view().email,
    identity: server.identity,
    owner_id,
    workspace_id: brand.id,
    appendEvent: (event: Parameters<typeof server.eventLog.append>[0]) => server.eventLog.append(event),
  };
  await alignOwnerEmail(options, "cloud_account_linked");
  // Comes after the email step, so an error there skips the sharing and ends up in the report of
  // `onChange`.
  await shareLink(brand, account, owner_id);
}

/** Gives the person's other brands in the company links of their own. */
async function shareLink({ id, server }: Brand, account: CloudAccount, person_id: string): Promise<void> {
  const org_id = server.identity.getWorkspace(id)?.org_id;
  const others = org_id === undefined ? [] : server.identity.brandsOf(org_id).filter((brand) => brand.id !== id);
  for (const { id: workspace_id } of others) {
    if (!holdsOwnerRole(server, { person_id, workspace_id })) continue;
    // True only if a link was stored just now. A brand that had its own gets no second event.
    if (await account.ensureBrandToken(workspace_id)) await noteLink(server.brands.forWorkspace(workspace_id));
  }
}

/** A new brand of somebody whose other brands are linked gets a link of the same account. */
export async function joinCompanyAccount(brand: Brand, person_id: string): Promise<void> {
  const { id, server } = brand;
  const org_id = server.identity.getWorkspace(id)?.org_id;
  for (const other of org_id === undefined ? [] : server.identity.brandsOf(org_id)) {
    if (other.id === id || !holdsOwnerRole(server, { person_id, workspace_id: other.id })) continue;
    // Checked before the sibling's cloud feature is opened, so unlinked brands cost only a lookup.
    if (cloudLinkIn(server, other.id) === undefined) continue;
    const { account } = await server.brands.forWorkspace(other.id).use(feature);
    // Stops at the first sibling that yields a link. If the first of two fails and the second
    // succeeds, one event is logged.
    if (await account.ensureBrandToken(id)) return noteLink(brand);
  }
}

/** For a brand that got its link from another one. */
async function noteLink(brand: Brand): Promise<void> {
  // `ensureBrandToken` stores the token without calling `onChange`, so the event and the settings
  // are handled here.
  brand.events.append({ type: "cloud.account_linked", actor: ACTOR, payload: {} });
  const { settings } = await brand.use(models);
  settings.followCloudLink([]);
}

export function accountPort(brand: Brand, account: CloudAccount, pending: PendingLinks): CloudAccountPort {
  return {
    view: () => account.view(),
    signInConfig: () => account.authConfig(),
    async sendLink(email) {
      const { state, ...sent } = await account.begin(email);
      // Reached only if the mail was accepted, so a failed request leaves no pending state. The
      // state itself is kept out of the reply.
      pending.add(state, brand.id, Date.parse(brand.clock.now()));
      return sent;
    },
    sendCode: (email) => account.sendCode(email),
    logIn(_actor: Actor, { refresh, ...login }: CloudLogin) {
      // The presence of `code` picks the path, and `refresh` is split off so that it isn't sent to
      // the cloud.
      return account.logIn("code" in login ? OTP_PATH : PASSWORD_PATH, login, { refresh });
    },
    // Returns the address trimmed and in lower case, as the account's login gives it, not as it
    // was typed.
    proveAddress: async (email, code) => ({ email: await account.verifyCode(email, code) }),
    unlink: () => account.unlink(),
  };
}
