/*
 * Lets a workspace register a tunnel, connect its server to it and publish team codes that resolve
 * to the tunnel's URL. The steps depend on each other: a socket or a code is refused until the
 * workspace has a tunnel. Everything lives in maps made per call of `addTeam`, which returns the
 * tunnels and rosters to its caller.
 */
import { createHash, randomBytes } from "node:crypto";
import { z } from "zod";
import { ChannelEnd } from "./channel-end.ts";
import { type CloudFrame, jsonBodyOf, Refusal } from "./frame.ts";

export interface Tunnel {
  tunnel_id: string;
  /** Each tunnel has an origin of its own, or one brand's pages would get another's cookies. */
  url: string;
  /** The newest socket of the brand's server. */
  channel?: ChannelEnd;
}

/**
 * Lower-case hex only, as `digest("hex")` writes it. A hash in capitals would never be found when
 * a code is resolved.
 */
const Code = z.strictObject({ code_hash: z.string().regex(/^[\da-f]{64}$/), expires_at: z.iso.datetime() });
const Roster = z.strictObject({
  members: z.array(z.strictObject({ id: z.string(), name: z.string(), positions: z.array(z.string()).optional() })),
  positions: z.array(z.looseObject({ id: z.string() })),
});

/** Tunnels and rosters by workspace, and the team codes that lead to them. */
export function addTeam(frame: CloudFrame) {
  const tunnels = new Map<string, Tunnel>();
  const rosters = new Map<string, z.infer<typeof Roster>>();
  const codes = new Map<string, { url: string; expires_at: string }>();

  frame.app.post("/v1/team/tunnel", (c) => {
    // Registering again returns the same tunnel, so its URL and id stay stable.
    const { tunnel_id, url } = tunnels.getOrInsertComputed(frame.workspaceOf(c), newTunnel);
    return c.json({ data: { tunnel_id, url } });
  });
  frame.socketDoors.set("/v1/team/tunnel/connect", ({ searchParams }, workspace_id) => {
    const tunnel = tunnels.get(workspace_id);
    // `get` gives null for a missing parameter, while an unknown workspace gives undefined. The
    // two differ, so a workspace without a tunnel is refused too.
    if (tunnel?.tunnel_id !== searchParams.get("tunnel_id")) throw new Refusal(404, "not_found", "没有这条通道");
    return (socket) => void (tunnel.channel = new ChannelEnd(socket));
  });
  frame.app.post("/v1/team/codes", async (c) => {
    const tunnel = tunnels.get(frame.workspaceOf(c));
    if (!tunnel) throw new Refusal(409, "conflict", "通道还没有登记");
    const { code_hash, expires_at } = await jsonBodyOf(c, Code);
    codes.set(code_hash, { url: tunnel.url, expires_at });
    return c.body(null, 204);
  });
  frame.app.post("/v1/team/codes/resolve", async (c) => {
    const { code } = await jsonBodyOf(c, z.strictObject({ code: z.string() }));
    // Codes are stored by hash, so the plain code is hashed here to look it up.
    const found = codes.get(createHash("sha256").update(code).digest("hex"));
    if (!found || found.expires_at <= frame.now()) throw new Refusal(404, "not_found", "没有这个团队码");
    return c.json({ data: { url: `${found.url}/` } });
  });
  frame.app.put("/v1/team/roster", async (c) => {
    // Replaces the whole roster; nothing is merged with the earlier one.
    rosters.set(frame.workspaceOf(c), await jsonBodyOf(c, Roster));
    return c.body(null, 204);
  });
  return { tunnels, rosters };
}

function newTunnel(): Tunnel {
  const tunnel_id = randomBytes(8).toString("hex");
  return { tunnel_id, url: `https://${tunnel_id}.team.plenvaro.invalid` };
}
