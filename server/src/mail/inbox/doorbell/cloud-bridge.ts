/*
 * Keeps a workspace in touch with its cloud mailbox: an event frame on the socket or a tick leads
 * to a pull, which asks for the events after a stored cursor and rings for those still fresh.
 * Mode, address, cursor and setup are kept in a JSON file, while the confirmation code, the time
 * of the last pull and the stop flag are in memory and gone after a restart. Dialling and ticking
 * need a linked cloud, the cloud_dedicated mode and a bridge that isn't stopped.
 */
import { ApiError } from "@plenvaro/api";
import type { JsonObject } from "@plenvaro/contracts";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { listOf, recordOf, textOf, timeOf } from "@plenvaro/contracts/lenient";
import {
  DOORBELL_CONFIRMATION_TTL_MS,
  DOORBELL_MAIL_PROVIDERS,
  DOORBELL_MAILBOX_MODES,
  DOORBELL_SIGNAL_TTL_MS,
  type DoorbellMailboxMode,
} from "@plenvaro/contracts/social";
import type { Clock, JsonFile, JsonFileForm } from "@plenvaro/core";
import { z } from "zod";
import { doorbellConnectUrl } from "./addresses.ts";
import { DoorbellSocket } from "./socket.ts";

const SYNC_INTERVAL_MS = 5 * MINUTE_MS;
const SETUP_WINDOW_MS = 30 * MINUTE_MS;

const SetupResult = z.object({ provider: z.enum(DOORBELL_MAIL_PROVIDERS), filter_domains: z.array(z.string()) });
const BridgeState = z.object({
  mode: z.enum(DOORBELL_MAILBOX_MODES),
  address: z.string().optional(),
  /** The number of the last event that rang. */
  cursor: z.number().optional(),
  last_event_at: z.string().optional(),
  setup_started_at: z.string().optional(),
  setup_result: SetupResult.extend({ recorded_at: z.string() }).optional(),
});
type BridgeState = z.infer<typeof BridgeState>;

const Confirmation = z.object({ code: z.string(), at: z.string() });
const DoorbellEvent = z.looseObject({ seq: z.number(), at: z.string() });
export type DoorbellEvent = z.infer<typeof DoorbellEvent>;

export const DOORBELL_FILE_FORM: JsonFileForm<BridgeState> = {
  initial: { mode: "cloud_dedicated" },
  parse: (json) => BridgeState.parse(json),
};

export interface BridgeOptions {
  workspace_id: string;
  clock: Clock;
  file: JsonFile<BridgeState>;
  cloudLinked(this: void): boolean;
  cloudCall(
    this: void,
    path: string,
    init: { method: "GET" | "POST" },
  ): Promise<{ ok: boolean; data?: unknown; message?: string }>;
  baseUrl(this: void): string;
  /** Opens the socket with the account's credential. Nothing while dialling isn't allowed, as under the halt. */
  connect(this: void, url: string): WebSocket | undefined;
  /** A platform has told of new activity. After a crash it may ring again. */
  ring(this: void, event: DoorbellEvent): void;
  emit?(this: void, type: string, payload: JsonObject): void;
  report(this: void, what: string, error: unknown): void;
}

/** The brand's notification mailbox in the cloud. A push only says that there is something to pull, so no event is missed. */
export function createCloudDoorbellBridge(options: BridgeOptions) {
  const { clock, file, cloudLinked, cloudCall, emit, report } = options;
  // Reads the state anew for each write, so a change saved during somebody's await isn't lost. A
  // key given as undefined overwrites the stored one, which is how setup_started_at is cleared.
  const save = (change: Partial<BridgeState>): void => file.write({ ...file.read(), ...change });
  const ageOf = (at: string): number => timeOf(clock.now()) - timeOf(at);
  let confirmation: z.infer<typeof Confirmation> | undefined;
  let pulled_at: string | undefined;
  let isStopped = false;

  const usesCloud = (): boolean => !isStopped && cloudLinked() && file.read().mode === "cloud_dedicated";
  const active = (found: typeof confirmation) =>
    found && ageOf(found.at) < DOORBELL_CONFIRMATION_TTL_MS ? found : undefined;
  const socket = new DoorbellSocket({
    dial() {
      const url = usesCloud() ? doorbellConnectUrl(options.baseUrl(), options.workspace_id) : undefined;
      return url === undefined ? undefined : options.connect(url);
    },
    onFrame(frame) {
      if (recordOf(frame).type === "event") pull().catch((error: unknown) => report("doorbell_pull_failed", error));
    },
  });

  async function pull(): Promise<number> {
    // Set before the call, so a pull that fails also holds tick back for the full interval.
    pulled_at = clock.now();
    const { ok, data } = await cloudCall(`/v1/doorbell/events?after=${file.read().cursor ?? 0}`, { method: "GET" });
    // The cursor hasn't moved yet, so the next pull asks for the same events again. The flag is
    // checked here because stop may have been called during the request.
    if (!ok || isStopped) return 0;
    const events = listOf(recordOf(data).events).flatMap((event) => DoorbellEvent.safeParse(event).data ?? []);
    // Read again: another pull may have rung them meanwhile.
    const fresh = events.filter(({ seq }) => seq > (file.read().cursor ?? 0)).sort((a, b) => a.seq - b.seq);
    // The ascending order matters, since the cursor is saved after each event and must not skip a
    // lower one. With the cursor at 4, events 7, 4 and 5 ring as 5 and then 7. An event too old to
    // ring still moves the cursor.
    for (const event of fresh) {
      if (ageOf(event.at) < DOORBELL_SIGNAL_TTL_MS) options.ring(event);
      save({ cursor: event.seq, last_event_at: event.at });
    }
    return fresh.length;
  }

  // If the request fails, the code in memory is used while it is still valid. A code older than
  // the current setup is dropped, and a consumed one is returned but no longer kept.
  async function refreshConfirmation(consume: boolean) {
    if (!cloudLinked()) return undefined;
    const { ok, data } = await cloudCall(`/v1/doorbell/forwarding-code${consume ? "?consume=1" : ""}`, {
      method: "GET",
    });
    const found = active(ok ? Confirmation.safeParse(data).data : confirmation);
    const isOfEarlierSetup = found && timeOf(found.at) < timeOf(file.read().setup_started_at);
    confirmation = consume || isOfEarlierSetup ? undefined : found;
    return isOfEarlierSetup ? undefined : found;
  }

  async function requestMailbox(path: string, deed: string, fallback: string): Promise<string> {
    if (!cloudLinked()) throw new ApiError("forbidden", `请先在「设置 → 账号与积分」关联 Plenvaro账号，再${deed}。`);
    const { ok, data, message } = await cloudCall(path, { method: "POST" });
    const address = textOf(recordOf(data).address);
    if (!ok || !address) throw new ApiError("provider_unavailable", message || fallback);
    // Saved only after a successful answer with an address, so a failed rotation leaves the old
    // address in place.
    save({ address });
    return address;
  }

  function status() {
    const { mode, address, last_event_at, setup_result } = file.read();
    const link = { cloud_linked: cloudLinked(), connected: socket.isConnected };
    return { mode, address, last_event_at, setup_result, ...link, confirmation: active(confirmation) !== undefined };
  }

  async function ensureMailbox() {
    await requestMailbox("/v1/doorbell/mailbox", "开启专属社媒门铃邮箱", "暂时连不上云端门铃邮箱服务，请稍后再试。");
    // The mailbox is made in either mode, but connecting and pulling wait until the cloud is the
    // mode in use.
    if (usesCloud()) {
      socket.open();
      await pull();
      await refreshConfirmation(false);
    }
    return status();
  }

  return {
    status,
    ensureMailbox,

    async rotateMailbox() {
      const address = await requestMailbox(
        "/v1/doorbell/mailbox/rotate",
        "轮换专属门铃邮箱",
        "轮换专属门铃邮箱失败，请稍后再试。",
      );
      // A code held in memory came in before the new address, so it is dropped. The socket has to
      // be closed first, because open does nothing while there is one.
      confirmation = undefined;
      socket.close();
      socket.open();
      emit?.("social.doorbell.mailbox_rotated", { address_prefix: address.slice(0, 12) });
      return status();
    },

    async setMode(mode: DoorbellMailboxMode) {
      // Must come before usesCloud, which reads the mode from the file.
      save({ mode });
      if (mode === "local_work_mail") socket.close();
      if (!usesCloud()) return status();
      if (file.read().address === undefined) return ensureMailbox();
      socket.open();
      await pull();
      return status();
    },

    async pollConfirmationCode(consume = false) {
      const cached = active(confirmation);
      // Without consume the cloud is asked each time, even when a code is in memory. Only a
      // consuming call takes the code from memory, and clearing it keeps the next such call from
      // getting it again.
      if (!consume || !cached) return refreshConfirmation(consume);
      confirmation = undefined;
      // The code is handed out already, and the cloud drops it by itself when it expires.
      cloudCall("/v1/doorbell/forwarding-code?consume=1", { method: "GET" }).catch(() => undefined);
      return cached;
    },

    beginSetup(): { started_at: string } {
      const { setup_started_at } = file.read();
      // Beginning again within the window keeps the first start, so a code that has come since
      // stays valid. With a start at 10:00, a call at 10:20 gives 10:00 back, while one at 10:30
      // begins anew.
      if (setup_started_at !== undefined && ageOf(setup_started_at) < SETUP_WINDOW_MS)
        return { started_at: setup_started_at };
      const started_at = clock.now();
      confirmation = undefined;
      save({ setup_started_at: started_at });
      return { started_at };
    },

    recordSetupResult(result: z.infer<typeof SetupResult>) {
      const setup_result = { ...result, recorded_at: clock.now() };
      // Clearing the start ends the setup, so the next beginSetup opens a new window.
      save({ setup_result, setup_started_at: undefined });
      const { provider, filter_domains } = result;
      emit?.("social.doorbell.setup_result_recorded", {
        provider,
        global_forwarding_disabled: true,
        filter_domains: filter_domains.length,
      });
      return setup_result;
    },

    async tick(): Promise<{ pulled: number }> {
      if (!usesCloud()) return { pulled: 0 };
      socket.open();
      // Covers pushes that never came. After a pull at 10:00, a tick at 10:03 gives 0 and one at
      // 10:05 pulls.
      return { pulled: pulled_at !== undefined && ageOf(pulled_at) < SYNC_INTERVAL_MS ? 0 : await pull() };
    },

    stop(): void {
      // Set before closing, and never reset, so a later open finds nothing to dial.
      isStopped = true;
      socket.close();
    },
  };
}
