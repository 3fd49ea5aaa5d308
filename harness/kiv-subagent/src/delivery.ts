/*
 * Brings messages to the members of a subagent tree, whether from another member, from outside, or
 * as the first task of a child just built. All of them end in one synchronous function that does
 * the last checks and inserts the message. A child that is not resident is first read from storage
 * and rebuilt, under a lock for its id. Checks made before an await are repeated where the answer
 * may have changed.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import type { MessageId } from "@quorvane-ai/kiv-brand";
import { type ContentBlock, createUserMessage, errorChain, type MessageSource } from "@quorvane-ai/kiv-llm";
import type { SessionId } from "@quorvane-ai/kiv-session";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { type Activation, type Delivery, sendWaking } from "./activations/activation.ts";
import type { Trees } from "./activations/trees.ts";
import { restoreChild } from "./child/build.ts";
import { readStoredChild } from "./child/stored-child.ts";
import { SubagentError } from "./errors.ts";

export interface PromptOptions {
  readonly signal: AbortSignal;
  readonly delivery: Delivery;
  readonly source: MessageSource;
}

/** Both steps run in the same synchronous stretch as the insertion into the inbox. */
interface Submission extends PromptOptions {
  readonly authorize?: () => void;
  readonly onAccepted?: () => void;
}

type Content = readonly ContentBlock[];

/** From one member of a tree to another. */
export async function sendMessage(
  trees: Trees,
  sender: Agent,
  targetId: SessionId,
  content: Content,
  signal: AbortSignal,
): Promise<MessageId> {
  signal.throwIfAborted();
  const root = trees.rootOf(sender);
  if (targetId === sender.id) {
    throw new SubagentError("send_message requires another agent in the subagent tree", "UNAUTHORIZED");
  }
  // Refuses early, before a child is restored for nothing.
  trees.assertAdmitting(sender);
  const { self } = trees.namesOf(sender);
  return deliverToMember(trees, root, targetId, [{ type: "text", text: `Message from agent ${self}:` }, ...content], {
    signal,
    delivery: "steer",
    source: { kind: "subagent-message", sender: self, senderSessionId: sender.id },
    // Asked a second time right before the insertion, since the sender's tree may have begun to
    // close during the awaits in between.
    authorize: () => trees.assertAdmitting(sender),
    onAccepted() {
      const activation = trees.activationOf(sender);
      // Only a message to the sender's own creator sets this, and only once it is in the inbox. A
      // refused message leaves the flag as it was.
      if (activation?.parentId === targetId) activation.omitClosingText = true;
    },
  });
}

/** From outside the tree. */
export async function deliverPrompt(
  trees: Trees,
  childId: SessionId,
  content: Content,
  options: PromptOptions,
): Promise<MessageId> {
  options.signal.throwIfAborted();
  // This look happens outside the lock and serves only to find the root. Whether the child is
  // resident is decided again under the lock.
  const { root } = trees.resident.get(childId) ?? (await readStoredChild(trees, childId, options.signal)).place;
  return deliverToMember(trees, root, childId, content, options);
}

/** Gives a child that was just built its task. If that fails, the child is taken down again. */
export async function submitMaterialized(
  trees: Trees,
  activation: Activation,
  content: Content,
  submission: Submission,
): Promise<MessageId> {
  try {
    await assertImageCapable(trees, activation.agent, content, submission.signal);
    // The image check awaits, and the activation may have closed meanwhile. From here to the
    // acceptance nothing awaits.
    activation.assertOpen();
    const id = submitAdmitted(trees, activation.root, activation, content, submission);
    activation.accept();
    return id;
  } catch (error) {
    // A failed disposal is only logged, so that the caller gets the error that caused it.
    await activation.dispose().catch((failure: unknown) => {
      const what = "subagent continuation: disposal after admission or catalog append failure also failed";
      trees.warn(`${what}: ${errorChain(failure)}`);
    });
    throw error;
  }
}

async function deliverToMember(
  trees: Trees,
  root: Agent,
  targetId: SessionId,
  content: Content,
  submission: Submission,
): Promise<MessageId> {
  const assertInTree = (targetRoot: Agent): void => {
    if (targetRoot !== root)
      throw new SubagentError(`agent "${targetId}" is not in this subagent tree`, "UNAUTHORIZED");
  };
  // The root has no activation and is never restored, so it needs neither the lock nor the
  // tracking of a startup.
  if (targetId === root.id) {
    await assertImageCapable(trees, root, content, submission.signal);
    return submitAdmitted(trees, root, undefined, content, submission);
  }
  // Under the lock, two messages can't both restore the child.
  return trees.trackStartup(root, submission.signal, (signal) =>
    trees.lock.run(targetId, async () => {
      const resident = trees.resident.get(targetId);
      if (resident !== undefined) {
        assertInTree(resident.root);
        await assertImageCapable(trees, resident.agent, content, signal);
        // Read after the last await, so the activation can't begin to close between this test and
        // the insertion.
        if (!resident.closing) return submitAdmitted(trees, root, resident, content, submission);
        // It is on its way out. Once its log is free, it comes back for this message.
        await waitFor(resident.result, signal);
      }
      const stored = await readStoredChild(trees, targetId, signal);
      // The stored log may lead to another live root. That has to be known before the child is
      // rebuilt.
      assertInTree(stored.place.root);
      // The signal of the tracked startup replaces the caller's, so that taking down the tree also
      // stops this submission.
      return submitMaterialized(trees, await restoreChild(trees, stored, signal), content, { ...submission, signal });
    }),
  );
}

/** Without an activation the message is for the root. */
function submitAdmitted(
  trees: Trees,
  root: Agent,
  target: Activation | undefined,
  content: Content,
  { signal, delivery, source, authorize, onAccepted }: Submission,
): MessageId {
  const message = createUserMessage({ content, source });
  // No await may come between this line and the insertion, or the checks could be out of date when
  // the message goes in.
  signal.throwIfAborted();
  authorize?.();
  trees.assertAdmitting(root);
  if (target === undefined) sendWaking(trees, root, message, delivery);
  else target.deliver(message, delivery);
  onAccepted?.();
  return message.id;
}

/** Refuses only what the model is known not to take. */
async function assertImageCapable(
  trees: Trees,
  agent: Agent | undefined,
  content: Content,
  signal: AbortSignal,
): Promise<void> {
  const route = agent?.model.current();
  // Content without images passes with no lookup, and so does an agent whose route is not known.
  if (route === undefined || !content.some(({ type }) => type === "image")) return;
  const info = await trees.ctx.get("llm")?.resolveModelInfo(route.provider, route.model, signal);
  // Compares with false on purpose: a missing service, missing info or an absent list of
  // modalities gives undefined, and the content passes.
  if (info?.inputModalities?.includes("image") === false) {
    throw new SubagentError(`Model "${route.model}" does not support image input.`, "MODEL_DOES_NOT_SUPPORT_IMAGES");
  }
}
