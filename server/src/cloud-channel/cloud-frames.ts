/*
 * Turns a raw message from the cloud into a typed frame, with the schema for its `type` deciding
 * which fields it must have.
 */
import type { FrameFromCloud } from "@plenvaro/contracts/cloud/channel-frames";
import { z } from "zod";

const id = z.string().max(100);

const Frame = z.discriminatedUnion("type", [
  z.object({
    type: z.enum(["request", "socket"]),
    id,
    method: z.string().max(20).toUpperCase(),
    path: z.string(),
    headers: z.record(z.string(), z.string()),
    body: z.string().optional(),
  }),
  z.object({ type: z.literal("message"), id, text: z.string() }),
  z.object({ type: z.literal("abort"), id }),
  z.object({ type: z.literal("helper"), name: z.string().max(200).optional() }),
  z.object({ type: z.enum(["ended", "pong"]) }),
]);

/** Nothing for what this release doesn't understand: a newer cloud may say more. */
export function cloudFrameOf(message: unknown): FrameFromCloud | undefined {
  // Broken JSON and a failed schema both throw, so one catch turns either into undefined and the
  // caller needs no error handling.
  try {
    return Frame.parse(JSON.parse(String(message)));
  } catch {
    return undefined;
  }
}
