/*
 * Gives the assistant a tool that stores a company fact, and a prompt line that names the facts
 * which waiting mails still need. Both use the same list of fields, so the line asks only for what
 * the tool's schema offers.
 */
import type { Actor } from "@plenvaro/contracts";
import type { Brand } from "../../assembly/brand.ts";
import { assistant } from "../../assistant/feature.ts";
import type { AssistantTool } from "../../assistant/ports.ts";
import type { Inbox } from "./inbox.ts";

const TOOL = "save_company_fact";
const FIELDS = ["legal_name", "postal_address", "support_phone", "support_email", "website"];

export function companyFactTool(inboxOf: () => Promise<Inbox>): AssistantTool {
  return {
    name: TOOL,
    description: "把用户刚说的一项公司资料存进公司档案。等着这项资料的来信会接着起草回信。",
    input_schema: {
      type: "object",
      properties: { field: { type: "string", enum: FIELDS }, value: { type: "string", description: "照用户的原话写" } },
      required: ["field", "value"],
    },
    async run({ actor, input: { field, value }, prompt }) {
      // The chat quotes mail, and a stranger must not get their own phone number into the company's replies.
      const bare = (text: string): string => text.replaceAll(/\s/g, "").toLowerCase();
      // Spaces and case don't count, other signs do: "400 123" in the prompt allows the value
      // "400123", but "400-123" doesn't.
      if (typeof field !== "string" || typeof value !== "string" || !bare(prompt.text).includes(bare(value))) {
        return { status: "error", reason: "value 必须是用户这句话里的原话。他没说，就问他。" };
      }
      return { status: "ok", data: await (await inboxOf()).saveCompanyFact(actor, field, value) };
    },
  };
}

export async function inboundPromptLines(brand: Brand, actor: Actor): Promise<string[]> {
  const asked = (await brand.use(assistant)).inboundNotes(actor).filter(({ status }) => status === "asked");
  // Filtering the fixed list names each field once and in a steady order, however many notes wait
  // for it.
  const missing = FIELDS.filter((field) => asked.some((note) => note.missing.includes(field)));
  return missing.length > 0 ? [`有来信在等这些公司资料：${missing.join("、")}。用户说了，就用 ${TOOL} 存下。`] : [];
}
