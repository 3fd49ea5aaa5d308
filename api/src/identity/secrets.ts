import { hash, randomBytes, timingSafeEqual } from "node:crypto";
import type { Clock } from "@plenvaro/core";

export function newId(prefix: string): string {
  return `${prefix}_${randomBytes(12).toString("hex")}`;
}

export function newToken(prefix: string): string {
  return `${prefix}_${randomBytes(32).toString("base64url")}`;
}

/** All that is stored of a token. Looking it up by this gives nothing away by its timing. */
export function hashOfToken(token: string): string {
  return hash("sha256", token, "hex");
}

/** In constant time, whatever the lengths. */
export function isSameSecret(a: string, b: string): boolean {
  return timingSafeEqual(hash("sha256", a, "buffer"), hash("sha256", b, "buffer"));
}

export function expiryAfter(clock: Clock, ttlMs: number): string {
  return new Date(Date.parse(clock.now()) + ttlMs).toISOString();
}

export function hasExpired(clock: Clock, expires_at: string): boolean {
  return Date.parse(clock.now()) >= Date.parse(expires_at);
}
