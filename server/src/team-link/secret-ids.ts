/** Among a brand's secrets: the registration of its tunnel. */
export const TUNNEL_SECRET_ID = "team:tunnel";
