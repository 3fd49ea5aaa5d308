import type { InputBlock, Message, ToolCallBlock, ToolResultMessage, UserMessage } from "./conversation.ts";

const NO_RESULT: InputBlock = { type: "text", text: "(this call has no result)" };
const IMAGE_FOLLOWS: InputBlock = { type: "text", text: "(the image follows)" };

/**
 * Every wire wants each call answered at once, and would refuse every later request of a conversation that breaks the
 * rule. So what stood between the results waits behind them, a call without a result gets one, and a result without
 * a call becomes a user message. The results take the order and the names of their calls.
 */
export function withClosedRounds(messages: readonly Message[]): Message[] {
  const closed: Message[] = [];
  let round: { readonly call: ToolCallBlock; result?: ToolResultMessage }[] = [];
  const waiting: Message[] = [];
  const close = (): void => {
    for (const { call, result = missingResult(call) } of round) closed.push({ ...result, toolName: call.name });
    for (const message of waiting.splice(0)) closed.push(message);
  };
  for (const message of messages) {
    if (message.role === "assistant") {
      close();
      closed.push(message);
      round = message.content.filter((block) => block.type === "tool-call").map((call) => ({ call }));
    } else if (message.role === "tool") {
      const open = round.find(({ call, result }) => result === undefined && call.id === message.toolCallId);
      if (open === undefined) waiting.push(resultAsUser(message, message.content));
      else open.result = message;
    } else {
      waiting.push(message);
    }
  }
  close();
  return closed;
}

/** For wires whose results hold only text: the images of a round follow it as user messages. */
export function withImagesAfterRounds(messages: readonly Message[]): Message[] {
  let shown: Message[] = [];
  return messages.flatMap((message, index) => {
    if (message.role !== "tool") return message;
    const images = message.content.filter(({ type }) => type === "image");
    if (images.length > 0) shown.push(resultAsUser(message, images));
    const content = message.content.map((block) => (block.type === "image" ? IMAGE_FOLLOWS : block));
    if (messages[index + 1]?.role === "tool") return { ...message, content };
    const ending = [{ ...message, content }, ...shown];
    shown = [];
    return ending;
  });
}

function missingResult({ id }: ToolCallBlock): ToolResultMessage {
  return { role: "tool", toolCallId: id, content: [NO_RESULT], isError: true };
}

function resultAsUser(
  { toolName = "unknown", toolCallId }: ToolResultMessage,
  content: readonly InputBlock[],
): UserMessage {
  return {
    role: "user",
    content: [{ type: "text", text: `From the tool ${toolName} (call ${toolCallId}):` }, ...content],
  };
}
