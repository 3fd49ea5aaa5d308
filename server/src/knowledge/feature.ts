/*
 * Declares the knowledge feature to the server: its database file, its routes, two search tools
 * and the facts that it gives the assistant. `install` builds the module of one brand, and the
 * other parts draw on that module: the routes on its desks, the tools on its lookups, the company
 * feature on its margins. The modules behind `install` and `routes` are imported inside them, so
 * they load when those run and not when the feature is declared.
 */
import type { Route } from "@plenvaro/api";
import { KNOWLEDGE_MIGRATIONS } from "@plenvaro/knowledge/migrations";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { company } from "../organizations/company/feature.ts";
import type { ToolOffer } from "../runs/run-part.ts";
import type { BrandKnowledge, KnowledgeSlots } from "./brand-knowledge.ts";

/** It holds the memory too. */
export const KNOWLEDGE_FILE = "knowledge.sqlite";

/** What a brand knows: its fact cards, where they came from, and the questions that they leave open. */
export const knowledge: Feature<BrandKnowledge, KnowledgeSlots> = defineFeature({
  name: "knowledge",
  files: {
    [KNOWLEDGE_FILE]: {
      of: "shared",
      migrations: KNOWLEDGE_MIGRATIONS,
      brandRows: {
        memory_facts_fts: { indexOf: "memory_facts" },
        fact_cards_fts: { indexOf: "fact_cards" },
        fact_card_scopes: "card_id IN (SELECT id FROM fact_cards WHERE workspace_id = :ws)",
        fact_card_citations: "card_id IN (SELECT id FROM fact_cards WHERE workspace_id = :ws)",
        knowledge_meta: "instr(k, ':' || :ws || ':') > 0",
      },
    },
  },
  start(server): KnowledgeSlots {
    // Only the callback is set here. The brand's knowledge is asked for when the company feature
    // calls it, so `start` needs no brand.
    server.shared(company).factCards = async (brand) => (await brand.use(knowledge)).margins;
    return {};
  },
  async install(brand): Promise<BrandKnowledge> {
    const { createBrandKnowledge } = await import("./brand-knowledge.ts");
    return createBrandKnowledge(brand, brand.server.openStore(KNOWLEDGE_FILE), brand.server.shared(knowledge));
  },
  paths: [
    "/v1/knowledge/cards",
    "/v1/knowledge/search",
    "/v1/knowledge/health",
    "/v1/knowledge/sources",
    "/v1/knowledge/gaps",
  ],
  async routes(moduleOf): Promise<Route[]> {
    const { factCardRoutes } = await import("@plenvaro/api/routes/knowledge/fact-cards");
    const { intakeRoutes } = await import("@plenvaro/api/routes/knowledge/intake");
    // The routes get a function from actor to desk, not a desk, because the module is found
    // through the actor of a request.
    return [
      ...factCardRoutes(async (actor) => (await moduleOf(actor)).cardDesk),
      ...intakeRoutes(async (actor) => (await moduleOf(actor)).intakeDesk),
    ];
  },
  tools: {
    // The names are the same as under `offers`, which holds the description and input schema for
    // each tool.
    search_facts: async ({ lookups }, call) => lookups.searchFacts(call),
    search_policies: async ({ lookups }, call) => lookups.searchPolicies(call),
  },
  offers: {
    search_facts: forReaders("查品牌的知识库：产品、公司和常见问题。只说查到的，查不到的不要编。只读。"),
    search_policies: forReaders("查品牌的规矩与政策：退换、保修、运费、定价和该怎么说。对客户许诺之前先查。只读。"),
  },
  assistant: {
    knowledge: (brand) => ({
      facts: async (actor, question) => (await brand.use(knowledge)).lookups.forAssistant(actor, question),
    }),
  },
  dashboard: {
    sources: [],
    read: () => ({ sources: [] }),
    labels: { fact_card: { nameOf: ({ lookups }, id) => lookups.nameOf(id) } },
  },
});

function forReaders(description: string): ToolOffer {
  const query = { type: "string", description: "几个关键词。知识可能是中文或英文写的，两种都写上更容易查到。" };
  return {
    definition: { description, input_schema: { type: "object", properties: { query }, required: ["query"] } },
    // One scope has to carry both the domain and the operation. A "knowledge" scope with only
    // "write", next to another domain's "read", isn't enough.
    isFor: ({ scopes }) => scopes.some(({ domain, ops }) => domain === "knowledge" && ops.includes("read")),
  };
}
