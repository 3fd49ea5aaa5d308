/*
 * Sends a person's wish to join another server and follows what becomes of it. An invite link or a
 * peer on the local network is turned into a target; the request is posted there and stored here
 * with the peer's receipt and a ticket. Later calls use that `remote` part to ask the peer again,
 * and entering turns an approval into a login link. Where several machines of one company were
 * asked, an approval by one makes the pending requests to the others give way.
 */
import { randomBytes } from "node:crypto";
import { ApiError, hashOfToken, newId, type Application, type MembershipsPort } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import type { InvitesContext } from "./invites.ts";
import { requestView, type MembershipRequest, type Remote } from "./membership-store.ts";
import { askPeer, defaultPost, REQUESTS_PATH, tellSuperseded } from "./peer-client.ts";

type Outbound = MembershipRequest & { remote: Remote };

/** Where a request goes, and what opens the door there. */
interface Target {
  base: string;
  via: MembershipRequest["via"];
  key: { code: string } | { company_key: string };
  peer_id?: string;
}

/**
 * 24 bytes make a ticket of 32 characters, since base64url writes 3 bytes as 4 characters.
 */
const TICKET_BYTES = 24;
const UNREACHABLE = "对方的电脑这会儿连不上（Plenvaro没开，或者睡着了）";
/**
 * Reasons given when entering fails. A status that isn't listed gets the general refusal in
 * `enter`.
 */
const REFUSALS = new Map([
  ["pending", "对方还没同意"],
  ["left", "你已经不在对方那边了"],
]);

/**
 * What a peer has to answer for the request to count as taken. The id is made by another server,
 * so it is held to 1 to 100 letters, digits, underscores or hyphens.
 */
const receipt = z.object({ id: z.string().regex(/^[\w-]{1,100}$/), company_key: z.string().max(200).optional() });

/** This server's side of a person's wish to join another. Each person sees only their own requests. */
export function applicationOperations({
  brand,
  store,
  slots,
}: InvitesContext): Pick<MembershipsPort, "peers" | "apply" | "joins" | "enter"> {
  const { identity } = brand.server;

  async function peers() {
    // Leaves out this server's own companies, which it may be announcing itself: an announcement's
    // `peer_id` is the organization's id.
    return (await slots.network.browse()).filter(({ peer_id }) => !identity.getOrganization(peer_id));
  }

  async function targetOf(input: Application): Promise<Target> {
    if ("url" in input) {
      const { origin, pathname } = new URL(input.url);
      // Drops the query, the fragment and one slash at the end before `REQUESTS_PATH` is appended:
      // the path `/a/` becomes `/a`, and a bare `/` becomes nothing.
      return { base: origin + pathname.replace(/\/$/, ""), via: "invite", key: { code: input.code } };
    }
    // The caller names only a `peer_id`; the address and the company key come from browsing anew,
    // so a peer that is no longer seen can't be applied to.
    const peer = (await peers()).find(({ peer_id }) => peer_id === input.peer_id);
    if (!peer) throw new ApiError("not_found", UNREACHABLE);
    return { base: peer.url, via: "lan", key: { company_key: peer.company_key }, peer_id: peer.peer_id };
  }

  /** Nothing, and nothing stored, when no peer took the request or refused it. */
  async function forwardTo(
    { base, via, key, peer_id }: Target,
    actor: Actor,
    person: MembershipRequest["person"],
  ): Promise<Outbound | undefined> {
    // Only the ticket's hash goes out with the request. The ticket itself is kept in `remote`,
    // which `askPeer` gets later.
    const ticket = randomBytes(TICKET_BYTES).toString("base64url");
    // The peer gets a hash in place of the person's id. The same person in the same organization
    // gives the same value again, so repeated applications can be matched.
    const applicant = hashOfToken(`${identity.requireWorkspace(brand.id).org_id}:${actor.person_id}`);
    const body = { ...key, person, peer_id: applicant, ticket_hash: hashOfToken(ticket) };
    const {
      ok,
      status,
      data,
      message = "对方没收这条申请",
    } = await defaultPost(base + REQUESTS_PATH, body, brand.disposal);
    // These two answers are refusals, passed on in the peer's own words if it gave any. Any other
    // answer without a valid receipt gives undefined, which `apply` reports as unreachable.
    if (status === 409 || status === 403) throw new ApiError(status === 409 ? "conflict" : "forbidden", message);
    const taken = ok ? receipt.safeParse(data).data : undefined;
    if (!taken) return undefined;
    const { id: request_id, company_key } = taken;
    const request: Outbound = {
      id: newId("mrq"),
      workspace_id: brand.id,
      person,
      via,
      status: "pending",
      created_at: brand.clock.now(),
      direction: "outbound",
      applied_by: actor.person_id,
      ...(peer_id && { peer_id }),
      remote: { base, request_id, ticket, via, status: "pending", ...(company_key && { company_key }) },
    };
    store.requests.put(request);
    return request;
  }

  function sentBy({ person_id }: Actor): Outbound[] {
    const sent = store.requests.list({ workspace_id: brand.id, direction: "outbound" }).toReversed();
    // Other people's requests in this brand are dropped here, which keeps `joins` and `enter` to
    // the person's own.
    return sent.filter((request): request is Outbound => request.applied_by === person_id && "remote" in request);
  }

  async function refresh(request: Outbound): Promise<Outbound> {
    const { remote } = request;
    // Rejected and superseded are final, so the peer isn't asked again. An approved request still
    // is, since the person may have left there.
    if (remote.status === "rejected" || remote.status === "superseded") return request;
    const answer = await askPeer(remote, false, brand.disposal);
    // An approval outlasts a peer that is asleep. If it were overwritten, it would no longer count
    // against the company's other machines in `yieldToApproved`.
    if (answer.status === "unreachable" && remote.status === "approved") return request;
    const status = answer.status === "gone" ? "rejected" : answer.status;
    const label = "workspace_label" in answer ? answer.workspace_label : undefined;
    const isDecided = status === "approved" || status === "rejected" || status === "superseded";
    // The outer `status` moves only on a decision, while `remote.status` takes the latest answer.
    // A pending request whose peer can't be reached stays pending outside, with "unreachable" in
    // `remote`.
    const refreshed = {
      ...request,
      ...(isDecided && { status }),
      remote: { ...remote, status, ...(label && { label }) },
    };
    store.requests.put(refreshed);
    return refreshed;
  }

  /** Of a company's machines, the first to approve counts. */
  async function yieldToApproved(request: Outbound, all: readonly Outbound[]): Promise<Outbound> {
    const { status, company_key, base } = request.remote;
    const isOvertaken = all.some(
      ({ remote }) => remote.status === "approved" && remote.company_key === company_key && remote.base !== base,
    );
    // Without a `company_key` nothing shows that two machines belong to one company, so such a
    // request stays. If one machine approved and another with the same key is pending, the pending
    // one goes on to give way.
    if (status !== "pending" || company_key === undefined || !isOvertaken) return request;
    // The peer is told first and then asked, so what gets stored is its own answer and not an
    // assumption made here.
    await tellSuperseded(request.remote, brand.disposal);
    return refresh(request);
  }

  return {
    peers,

    async apply(actor, input) {
      const own = identity.requirePerson(actor.person_id);
      const person = { name: input.name ?? own.name, email: input.email ?? own.email };
      const request = await forwardTo(await targetOf(input), actor, person);
      if (!request) throw new ApiError("not_found", UNREACHABLE);
      // The peer names its brand only to the holder of a ticket.
      return requestView(await refresh(request));
    },

    async joins(actor) {
      // All are refreshed before any gives way, because the comparison needs the current status of
      // the others.
      const all = await Promise.all(sentBy(actor).map(refresh));
      return (await Promise.all(all.map((request) => yieldToApproved(request, all)))).map(requestView);
    },

    async enter(actor, id) {
      const remote = sentBy(actor).find((request) => request.id === id)?.remote;
      if (!remote) throw new ApiError("not_found", `没有这条申请：${id}`);
      // Asks anew instead of going by the stored status, and passes `true` where `refresh` passes
      // `false`. The answer has to bring a `login_token` as well as the approval, and it isn't
      // stored.
      const answer = await askPeer(remote, true, brand.disposal);
      if (answer.status === "unreachable") throw new ApiError("not_found", UNREACHABLE);
      if (answer.status !== "approved" || !answer.login_token) {
        throw new ApiError("conflict", REFUSALS.get(answer.status) ?? "对方没同意这条申请");
      }
      // The token stands after the `#`, a part that browsers don't send along when they request
      // the page.
      return { url: `${remote.base}/#plenvaro-enter=${encodeURIComponent(answer.login_token)}` };
    },
  };
}
