import type { FsVersionExpectation, FsWriteExpectation } from "./mutation.ts";
import type { FsTarget, FsVersion } from "./target.ts";

/** What somebody has just seen of a file, or made of it. */
export type FsObservation = { readonly kind: "absent" } | { readonly kind: "present"; readonly version: FsVersion };

/** Who reads or writes: the execution of a tool. */
export interface FsActor {
  readonly agent?: { readonly id: string } | undefined;
}

declare module "@quorvane-ai/trellon" {
  interface Events {
    "fs/observed"(target: FsTarget, observation: FsObservation, actor: FsActor): void;
    /** Each of these comes before a change. The answer is what the change is to expect; a failure keeps it from happening. */
    "fs/write-intent"(
      target: FsTarget,
      actor: FsActor,
      next: () => Promise<FsWriteExpectation | undefined>,
    ): Promise<FsWriteExpectation | undefined>;
    "fs/edit-intent"(
      target: FsTarget,
      actor: FsActor,
      next: () => Promise<FsVersionExpectation | undefined>,
    ): Promise<FsVersionExpectation | undefined>;
    "fs/delete-intent"(
      target: FsTarget,
      actor: FsActor,
      next: () => Promise<FsVersionExpectation | undefined>,
    ): Promise<FsVersionExpectation | undefined>;
  }
}
