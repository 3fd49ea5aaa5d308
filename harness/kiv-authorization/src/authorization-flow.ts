import type { CredentialKey } from "@quorvane-ai/kiv-credentials";

/** One way to get a credential that needs a person. */
export interface AuthorizationFlow {
  /** The credential record that the flow writes. */
  readonly key: CredentialKey;
  /** What people see. */
  readonly label: string;
  readonly methods: readonly [AuthorizationMethod, ...AuthorizationMethod[]];
  /** Gets the credential and stores it. Throws an `AuthorizationDeclinedError` when the person doesn't want to. */
  run(session: AuthorizationSession): Promise<unknown>;
}

export interface AuthorizationMethod {
  readonly id: string;
  readonly label: string;
}

/** Shown to the person while a flow runs. */
export interface AuthorizationNotice {
  readonly message: string;
  readonly url?: string;
  readonly code?: string;
}

export interface AuthorizationPrompt {
  readonly kind: "select" | "secret" | "text";
  readonly message: string;
  readonly options?: readonly { readonly value: string; readonly label: string }[];
  readonly placeholder?: string;
  readonly signal?: AbortSignal;
}

/** How a flow talks to the person. Whoever starts an attempt provides it. */
export interface AuthorizationDialogue {
  readonly notify: (notice: AuthorizationNotice) => void;
  readonly prompt: (prompt: AuthorizationPrompt) => Promise<string>;
}

/** What a flow runs with. */
export interface AuthorizationSession extends AuthorizationDialogue {
  /** The id of the chosen method. */
  readonly method: string;
  /** Fires when the attempt is cancelled. */
  readonly signal: AbortSignal;
}

/** How an attempt ended. */
export type AuthorizationSettlement =
  | { readonly kind: "authorized" | "declined" | "cancelled" }
  | { readonly kind: "failed"; readonly error: Error };
