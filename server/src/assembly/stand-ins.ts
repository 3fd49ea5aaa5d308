import type { Connect } from "@plenvaro/connect-adapter";
import type { ExecutionBackend } from "../cards/execution/execution-fallback.ts";
import type { Brand } from "./brand.ts";

/** What takes the place of the outside world. Only the demo has any. */
export interface StandIns {
  /** For the Plenvaro cloud, and the models that it offers. */
  cloudFetch: typeof fetch;
  /** A brand's way to outside services. */
  connectOf(brand: Pick<Brand, "id" | "clock">): Connect;
  /** Carries out what no feature can. */
  execution: ExecutionBackend;
  /** How long an approval can be taken back. */
  cancel_window_sec: number;
}
