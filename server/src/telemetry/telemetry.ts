/*
 * Collects usage events from the analytics client and from decided cards, and sends them to the
 * telemetry host only with consent. Both sources pass through `enqueue`, which filters the
 * properties and adds the installation id before the event joins the queue in memory. Sending is
 * left to `flush`, which first needs the key from the host's configuration. Without a host the
 * settings can still be read and changed, but nothing is queued.
 */
import { randomUUID } from "node:crypto";
import { ApiError } from "@plenvaro/api";
import type { TelemetryPort, TelemetryView } from "@plenvaro/api/routes/upkeep/telemetry";
import { sanitizeTelemetryProps } from "@plenvaro/contracts/telemetry";
import { RELEASE } from "../assembly/release.ts";
import type { Server } from "../assembly/server.ts";
import { EventQueue } from "./event-queue.ts";
import { telemetryHost } from "./host.ts";
import { decodeIngestBody, eventsOf, type IngestEvent } from "./ingest.ts";
import { createConfigReader } from "./remote-config.ts";
import { isLanguage, loadSettings } from "./settings.ts";

export interface Telemetry extends TelemetryPort {
  onCardDecided(card: { kind: string; decision: unknown }): void;
  flush(): Promise<void>;
}

export function createTelemetry(server: Server): Telemetry {
  const settings = loadSettings(server);
  // A demo, and a server that keeps nothing, are no installation to count.
  const host = server.mode === "live" ? telemetryHost(server.env) : undefined;
  // The reader and the queue exist together or not at all, so one check of `link` covers both.
  const link =
    host === undefined ? undefined : { config: createConfigReader(host, server.clock), queue: new EventQueue(host) };
  /** Without consent the host isn't even asked for its configuration. */
  const remoteConfig = async () => (settings.read().enabled ? link?.config() : undefined);

  /** The one way into the queue. False for an event that may not leave. */
  const enqueue = ({ event, properties, timestamp, uuid }: IngestEvent, replay = false): boolean => {
    // Read for each event, so a change of consent counts from the next one on.
    const { enabled, install_id } = settings.read();
    const allowed = sanitizeTelemetryProps(event, properties, { replay });
    if (!link || !enabled || !allowed) return false;
    link.queue.add({
      event,
      properties: { ...allowed, distinct_id: install_id },
      timestamp: timestamp ?? server.clock.now(),
      // By this the host knows a batch that is sent again.
      uuid: uuid ?? randomUUID(),
    });
    return true;
  };

  const view = async (): Promise<TelemetryView> => {
    // Also stands in when the host couldn't be reached and no earlier configuration is cached.
    const client = (await remoteConfig()) ?? { key: null, replay: false, ga4: false };
    const { enabled, notice_seen, install_id, lang } = settings.read();
    return { enabled, notice_seen, install_id, ...(lang && { lang }), configured: link !== undefined, ...client };
  };

  return {
    view,
    update({ enabled, notice_seen, lang }) {
      // A field left out keeps its value. An explicit false is taken over, because `??` passes
      // over only null and undefined.
      const before = settings.read();
      settings.write({
        ...before,
        enabled: enabled ?? before.enabled,
        notice_seen: notice_seen ?? before.notice_seen,
        ...(isLanguage(lang) && { lang }),
      });
      // Withdrawn consent also covers the events that were still waiting.
      if (!settings.read().enabled) link?.queue.clear();
      return view();
    },
    async ingest(body, params) {
      // Without a configuration this is undefined, which `enqueue` turns into its default of
      // false.
      const replay = (await remoteConfig())?.replay;
      try {
        // The filter does the queueing as well as the counting: of three events with one turned
        // away, `queued` is 2.
        return { queued: eventsOf(decodeIngestBody(body, params)).filter((event) => enqueue(event, replay)).length };
      } catch (cause) {
        // Also for a snapshot that is nested too deeply to be written again.
        throw new ApiError("invalid_input", "这批统计事件读不出来", { cause });
      }
    },
    onCardDecided(card) {
      enqueue({ event: "card_decided", properties: { ...card, app_version: RELEASE, lang: settings.read().lang } });
    },
    async flush() {
      // An empty queue ends here, before the host is asked for its configuration.
      if (!link || link.queue.isEmpty) return;
      const key = (await remoteConfig())?.key;
      // Without a key the events stay in the queue for a later flush.
      if (key) await link.queue.flush(key);
    },
  };
}
