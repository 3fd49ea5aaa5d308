/*
 * Provides the sessionFeedback service and the /feedback command that feeds it. The command checks
 * the text and hands it to record, which adds the installation's anonymous id and appends both to
 * the session's log as one "feedback/record" event. The two module declarations make that event
 * and the service known to the type checker.
 */
import { CommandDefinitionId } from "@quorvane-ai/kiv-brand";
import type { CommandDefinition } from "@quorvane-ai/kiv-commands";
import type { Session } from "@quorvane-ai/kiv-session";
import { type Context, Service } from "@quorvane-ai/trellon";

export interface SessionFeedback {
  readonly text: string;
  readonly anonymousUserId: string;
}

declare module "@quorvane-ai/kiv-session" {
  interface SessionEvents {
    "feedback/record": SessionFeedback;
  }
}

declare module "@quorvane-ai/trellon" {
  interface Context {
    sessionFeedback: SessionFeedbackService;
  }
}

/** Keeps what people say about a session in that session's log. No model sees it. */
export class SessionFeedbackService extends Service {
  constructor(ctx: Context) {
    super(ctx, "sessionFeedback");
    // The command depends on the commands service, the service itself doesn't: record can be
    // called without it.
    ctx.inject(["commands"], (inner) => void inner.commands.register(feedbackCommand(this)));
  }

  async record(session: Session, text: string): Promise<SessionFeedback> {
    const { anonymousUserId } = await import("./anonymous-user.ts");
    // The id is awaited before the append, so a failure to read or store it leaves the log
    // untouched.
    const feedback = { text, anonymousUserId: await anonymousUserId() };
    session.append("feedback/record", feedback);
    return feedback;
  }
}

function feedbackCommand(feedback: SessionFeedbackService): CommandDefinition {
  return {
    definitionId: CommandDefinitionId("@quorvane-ai/kiv-command-feedback"),
    name: "feedback",
    description: "Record feedback about this session",
    input: { hint: "<text>" },
    recordInput: false,
    async handler({ agent: { session }, rawInput }) {
      if (rawInput.trim() === "") return { kind: "error", text: "Feedback text is required. Usage: /feedback <text>" };
      // Trimming serves the check for blank input; what is recorded is the text as typed.
      const { anonymousUserId } = await feedback.record(session, rawInput);
      const text = `Feedback recorded for session ${session.id}\nAnonymous user: ${anonymousUserId}.`;
      return { kind: "success", text };
    },
  };
}
