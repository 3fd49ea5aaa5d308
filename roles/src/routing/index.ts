export { classifyEntryIntent } from "./entry-intent.ts";
export { classifyEntryKind, parseEntryKind } from "./entry-kind.ts";
export { FANOUT_NOTE_SUBJECT, fanoutNoteCard } from "./fanout-note.ts";
export {
  FANOUT_MAX_ITEMS,
  MEETING_FLAG_ZH,
  mentionedPositions,
  resolveFanoutDraft,
  resolveMeetingFanout,
} from "./fanout.ts";
export {
  MIN_PICKED_SCORE,
  MIN_SEPARATION,
  routeWithinPosition,
  settleAlways,
  settleCloseCall,
  settleNoHit,
} from "./route-result.ts";
export { namedRole, roleRouteTerms, routeProfileOf, scoreRouteRoles } from "./route-terms.ts";
