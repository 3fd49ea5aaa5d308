export { DeckError, type DeckErrorCode } from "./deck-error.ts";
