import type { Route } from "@plenvaro/api";
import type { EventEnvelope } from "@plenvaro/contracts";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../assembly/brand.ts";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { TELEMETRY_FILE, telemetryHost } from "./host.ts";
import type { Telemetry } from "./telemetry.ts";

type OpenTelemetry = () => Promise<Telemetry>;

/** The consent to usage statistics, and the events that go to the telemetry host, if one is set. */
export const telemetry: Feature<Brand, OpenTelemetry> = defineFeature<Brand, OpenTelemetry>({
  name: "telemetry",
  // The id names this installation, and the consent was given for it.
  files: { [TELEMETRY_FILE]: { of: "machine" } },
  start(server) {
    let opened: Telemetry | undefined;
    if (telemetryHost(server.env)) {
      server.every("sending telemetry", MINUTE_MS, () => opened?.flush());
      server.onStop(() => opened?.flush());
    }
    return async () => {
      const { createTelemetry } = await import("./telemetry.ts");
      return (opened ??= createTelemetry(server));
    };
  },
  install: async (brand) => brand,
  paths: ["/v1/telemetry"],
  async routes(_moduleOf, server): Promise<Route[]> {
    const { telemetryRoutes } = await import("@plenvaro/api/routes/upkeep/telemetry");
    return telemetryRoutes(server.shared(telemetry));
  },
  listeners: { "approval.decided": telemetryDecided },
});

/** The event comes for every decision, also for those of a batch. */
async function telemetryDecided({ server, cards }: Brand, { subject, payload }: EventEnvelope): Promise<void> {
  const card = telemetryHost(server.env) && subject && cards.get(subject.id);
  if (card)
    (await server.shared(telemetry)()).onCardDecided({
      kind: card.kind,
      decision: isRecord(payload) && payload.action,
    });
}
