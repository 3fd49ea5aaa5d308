/*
 * Keeps doorbell mailboxes in memory: ensure gives a key its address, and a mail delivered to
 * either reaches the listeners subscribed at that time. The box has to be ensured first, as
 * subscribing or delivering to an unknown one does nothing.
 */
import { randomBytes } from "node:crypto";
import { doorbellAddress, extractDoorbellTokenFromAddress } from "./addresses.ts";

/** Notification mailboxes without the cloud. */
export function createDoorbellMailboxStandIn<Mail>(domain?: string) {
  const boxes = new Map<string, { token: string; listeners: Set<(mail: Mail) => void> }>();
  const keyByToken = new Map<string, string>();

  function boxOf(addressOrKey: string) {
    const token = extractDoorbellTokenFromAddress(addressOrKey, domain);
    // What doesn't read as a doorbell address of this domain is taken as a key.
    const key = token === undefined ? addressOrKey : keyByToken.get(token);
    return key === undefined ? undefined : boxes.get(key);
  }

  return {
    /** Gives the address of the key's box. */
    ensure(key: string): string {
      // A key keeps its token, so asking again gives the same address. Twelve bytes make 24 hex
      // digits, within the 16 to 64 that the address pattern accepts.
      const { token } = boxes.getOrInsertComputed(key, () => ({
        token: randomBytes(12).toString("hex"),
        listeners: new Set(),
      }));
      keyByToken.set(token, key);
      return doorbellAddress(token, domain);
    },
    subscribe(addressOrKey: string, listener: (mail: Mail) => void): () => void {
      const box = boxOf(addressOrKey);
      box?.listeners.add(listener);
      return () => void box?.listeners.delete(listener);
    },
    deliver(addressOrKey: string, mail: Mail): void {
      for (const listener of boxOf(addressOrKey)?.listeners ?? []) listener(mail);
    },
  };
}
