// What worker threads begin with that load modules of a profile.
import { inheritResolution } from "./resolution-hooks.ts";

inheritResolution();
