import { SqliteMessageStore } from "@plenvaro/channels/messages";
import { MESSAGES_FILE } from "@plenvaro/channels/migrations";
import type { Brand } from "../../../assembly/brand.ts";

const MAY_HAVE_LEFT = "这封信是从备份里恢复的，原来的机器可能已经发了。先看一眼已发送，再决定要不要重发。";

/** The server that the package came from may have gone on to send them. */
export function endImportedHolds(brand: Brand): void {
  const store = new SqliteMessageStore(brand.openStore(MESSAGES_FILE));
  for (const held of store.heldSends()) {
    if (held.state !== "failed") store.putHeldSend({ ...held, state: "failed", error: MAY_HAVE_LEFT });
  }
}
