/** Asks for the models of an endpoint that is only being set up. */
export interface DiscoveryRequest {
  readonly baseURL?: string;
  /** The wire protocol that the endpoint speaks. */
  readonly protocol?: string;
  /** Used for this request alone. */
  readonly apiKey?: string;
}

export interface DiscoveredModel {
  readonly id: string;
  readonly name: string;
  readonly contextWindow?: number;
  readonly maxTokens?: number;
}

/** Answers in the order of the endpoint, and stops when the signal fires. */
export type DiscoverModels = (request: DiscoveryRequest, signal?: AbortSignal) => Promise<readonly DiscoveredModel[]>;
