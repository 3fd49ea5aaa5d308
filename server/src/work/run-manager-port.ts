import type { Actor } from "@plenvaro/contracts";
import type { StartRun, SteerRun } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";

/** What work needs of a brand's run manager. The actor's assignment is live, and that person's in this brand. */
export interface RunManagerPort {
  /** The line that says a run has started is written by `Work`, once this has settled. */
  startRun: StartRun<Required<Actor>>;
  /** The person's words are on the timeline already. */
  steerMatter: SteerRun<Required<Actor>>;
  /** `reason` becomes a line of the run's matter. */
  stopRun?(run_id: string, reason: string): Promise<unknown>;
}

/**
 * The feature that runs agents imports this one, so this one can't import it. It fills the slot in its `start`:
 *
 *     server.shared(work).runManagerOf = (brand) => brand.use(runs);
 *
 * So whoever starts a run through `Work` installs the run manager by that, and the routes that open a matter and speak
 * into it stay here. Those about a run itself (its live view, stopping it) are that feature's own.
 */
export interface RunManagerSlot {
  runManagerOf?: (brand: Brand) => Promise<RunManagerPort>;
  /** Whether a run could use this model now. */
  isUsableModel?: (brand: Brand, model: string) => Promise<boolean>;
}
