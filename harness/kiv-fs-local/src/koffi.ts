import { createLazyRequire } from "@quorvane-ai/kiv-lazy-require";
import type * as Koffi from "koffi";

/** The bridge to the system's libraries, loaded on first use. */
export const loadKoffi = createLazyRequire<typeof Koffi>("koffi", import.meta.url);
