import { createSessionFormatCatalog } from "@quorvane-ai/kiv-session-format";
import {
  assertReleasedV4Relationships,
  encodeCurrentEvent,
  encodeCurrentHeader,
  v4Codec,
} from "@quorvane-ai/kiv-session-format-v4";

/** Every version of the log format that this harness reads, and the way to the current one. */
export const sessionFormatCatalog = {
  ...createSessionFormatCatalog({
    current: v4Codec,
    historical: [],
    migrations: [],
    assertRelationships: assertReleasedV4Relationships,
  }),
  encodeCurrentHeader,
  encodeCurrentEvent,
};
