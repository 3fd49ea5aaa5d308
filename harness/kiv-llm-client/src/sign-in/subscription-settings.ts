/** They belong to the deployment: there are no defaults. */
export interface SubscriptionSettings {
  /** The root below which "/codex/responses" lies. */
  readonly baseUrl: string;
  readonly authorizeUrl: string;
  readonly tokenUrl: string;
  readonly clientId: string;
  /** As registered for the client id. On a loopback address the sign-in listens there; port 0 takes any free one. */
  readonly redirectUri: string;
}
