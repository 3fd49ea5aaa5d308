export { cardAvailableContentModes, type ContentMode, resolveDeckContentMode } from "./content/content-modes.ts";
export { computeTranslationContentHash } from "./content/content-hash.ts";
export { detectTextLang } from "./content/language.ts";
export {
  type ContentSlot,
  type ContentVariants,
  DECK_CONTENT_SLOTS,
  joinSlotMapText,
  originalSlotsOf,
  type SlotMap,
  validSlots,
} from "./content/slots.ts";
export {
  type CardDetail,
  type CardSource,
  type CardVersion,
  type CardWiring,
  type DeckCard,
  type EntityChip,
  type EvidenceChip,
  type Highlight,
  type LabelOf,
  type PriorityBand,
} from "./deck-card.ts";
export { detailSectionsOfCard } from "./detail/detail-sections.ts";
export type { DetailSection } from "./detail/section.ts";
export { stripSecrets } from "./detail/strip-secrets.ts";
export { actionsOf, type CardAction, labelsFor } from "./keys/actions.ts";
export { type BandGroup, groupByBand } from "./keys/bands.ts";
export { type CardLayout, categoryKey, isQueueCard, layoutFor } from "./keys/card-kinds.ts";
export { isOutboundPostPayload, verbKey } from "./keys/verbs.ts";
export { type ChatBlock, type ChatLiveState, withChatLive } from "./projection/chat.ts";
export type { ProjectionContext } from "./projection/context.ts";
export { projectCard } from "./projection/project-card.ts";
export { type CardFilter, filterCards, type FilteredCards } from "./queue/filter.ts";
export { foldCards, foldSortedCards, mergeRuleOf } from "./queue/fold.ts";
export {
  filterInbox,
  type InboxCounts,
  inboxCounts,
  type InboxEntry,
  type InboxFilter,
  type InboxSource,
  type InboxUrgency,
  inboxUrgencyOfCard,
  inboxUrgencyOfMail,
  sortInbox,
  UNASSIGNED_POSITION,
} from "./queue/inbox.ts";
export { compareCards, sortCards, WAITING_CLASSES, type WaitingClass, waitingClassOf } from "./queue/order.ts";
export { priorityBandOf } from "./projection/item-facts.ts";
