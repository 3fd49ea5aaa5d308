/*
 * Offers the brand's support learning to the model as the tool learn_support_knowledge. Installing
 * it builds one learner on top of the brand's knowledge imports, and each tool call goes through
 * learn to learnSupportKnowledge, which starts a job with that learner and waits for it on the
 * same imports.jobs. The tool is meant for roles with the support_knowledge capability.
 */
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import { capabilitiesOf } from "@plenvaro/roles";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import { knowledgeImports } from "../../knowledge/imports/feature.ts";
import type { SupportLearner } from "./support-learner.ts";

export interface SupportLearning {
  learner: SupportLearner;
  learn: (call: ToolCall) => Promise<ToolResult>;
}

/** What the brand's site and its people have told customers becomes knowledge, once a person has agreed. */
export const supportLearning: Feature<SupportLearning> = defineFeature({
  name: "support-learning",
  async install(brand): Promise<SupportLearning> {
    // SupportLearner is imported above as a type only, so these modules are loaded when the
    // feature is installed and not when this module is.
    const { createPublicFetch } = await import("@plenvaro/web-pages");
    const { createSupportLearner } = await import("./support-learner.ts");
    const { learnSupportKnowledge } = await import("./tool.ts");
    const imports = await brand.use(knowledgeImports);
    const internet = createPublicFetch();
    brand.onClose(() => internet.close());
    const slots = brand.server.shared(knowledgeImports);
    // slots.fetch is looked up at each request, so a fetch that is put in the shared slot after
    // installing still takes effect.
    const learner = createSupportLearner(brand, imports, (url, request) =>
      (slots.fetch ?? internet.fetch)(url, request),
    );
    return { learner, learn: (call) => learnSupportKnowledge(brand, { jobs: imports.jobs, learner }, call) };
  },
  tools: { learn_support_knowledge: ({ learn }, call) => learn(call) },
  offers: {
    learn_support_knowledge: {
      definition: {
        description:
          "从品牌官网和以前的往来邮件里学客服知识：政策、常见问题和同事一贯的答法。在后台做，学到的都要有人在卡上确认才生效。",
        input_schema: {
          type: "object",
          properties: {
            urls: {
              type: "array",
              items: { type: "string" },
              description: "官网或帮助中心的地址。不写就看品牌资料里的官网。",
            },
            months: { type: "integer", description: "往回看几个月的邮件，默认 6，0 是不看。" },
          },
        },
      },
      isFor: (role) => capabilitiesOf(role).includes("support_knowledge"),
    },
  },
});
