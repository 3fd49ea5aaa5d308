/*
 * Folds a session's log into its permission settings, where the last event of a kind wins. The
 * preset service registers the projection and puts the standing defaults in place of null or
 * absent fields.
 */
import type { SessionEvent } from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { Schema } from "@quorvane-ai/plaxen";

/** What a session's log says about permissions. Null: nothing. */
export interface PermissionState {
  readonly preset?: string | null | undefined;
  readonly sandbox?: string | null | undefined;
  readonly approval?: string | null | undefined;
  /** The log holds all that the session was started with. */
  readonly seeded: boolean;
}

export const EMPTY_PERMISSION_STATE: PermissionState = { preset: null, seeded: false };

export function applyPermissionEvent(state: PermissionState, event: SessionEvent): PermissionState {
  switch (event.type) {
    // Records only the name. Sandbox and approval have their own events, so this one alone changes
    // no rights, and `derive` ignores the name when the settings don't match it.
    case "permission/preset":
      return { ...state, preset: event.data.preset };
    case "sandbox/mode":
      return { ...state, sandbox: event.data.mode };
    case "approval/policy":
      return { ...state, approval: event.data.policy };
    case "session/end-seed":
      return { ...state, seeded: true };
    // Other events keep the same object, so no new state arises.
    default:
      return state;
  }
}

export const permissionProjection: ProjectionDefinition<PermissionState> = {
  key: "permissions",
  stateVersion: 1,
  stateSchema: Schema.object({
    preset: Schema.string(),
    sandbox: Schema.string(),
    approval: Schema.string(),
    seeded: Schema.boolean().required(),
  }).required(),
  init: () => EMPTY_PERMISSION_STATE,
  apply: applyPermissionEvent,
};
