/*
 * Lists, creates, changes and deletes a brand's product lines, with an event after each change.
 * Updates and deletions pass `requireLine` before they write, which ties the id to this brand.
 * Rules go through `cleanRule` on their way into the store, and the line that the store gives back
 * feeds both the event and the view.
 */
import { ApiError, type NewProductLine, type ProductLineView } from "@plenvaro/api";
import { ruleText } from "@plenvaro/catalog";
import type { ProductLine, ProductLineRule } from "@plenvaro/roles";
import type { Acting, OrgContext } from "../org-context.ts";
import { acknowledged } from "./range-groups.ts";

type ProductLinePatch = Partial<Pick<ProductLine, "name" | "parent" | "rule">>;

/** Slices of the products of one shop, account or market. */
export interface ProductLineOperations {
  /** Merged ones too. */
  productLineViews(): ProductLineView[];
  /** Doesn't look for duplicates. An acknowledgement goes into the log. */
  createProductLine(by: Acting, input: NewProductLine): ProductLineView;
  updateProductLine(by: Acting, id: string, patch: ProductLinePatch): ProductLineView;
  deleteProductLine(by: Acting, id: string): void;
}

export function productLineOperations({ brand, emit }: OrgContext): ProductLineOperations {
  const { productLines } = brand.server.roles;
  const about = ({ id, name, rule }: ProductLine) => ({ product_line_id: id, name, platform: rule.platform });

  function viewOf(line: ProductLine): ProductLineView {
    return { ...line, rule_text: ruleText(line.rule), holders: productLines.assignments(line.id).length };
  }

  function requireLine(id: string): ProductLine {
    const line = productLines.get(id);
    // A line that doesn't exist and one of another brand give the same error, so the answer
    // doesn't tell them apart.
    if (line?.workspace_id !== brand.id) throw new ApiError("not_found", `没有这条产品线：${id}`);
    return line;
  }

  return {
    productLineViews: () => productLines.list(brand.id).map(viewOf),

    createProductLine(by, { name, parent, rule, duplicate_ack }) {
      const created_by = by.person_id;
      const line = productLines.create({ workspace_id: brand.id, name, parent, rule: cleanRule(rule), created_by });
      emit(by, "product_line.created", { ...about(line), parent: { ...line.parent }, ...acknowledged(duplicate_ack) });
      return viewOf(line);
    },

    updateProductLine(by, id, { name, parent, rule }) {
      requireLine(id);
      // A patch without a rule passes undefined on, since `cleanRule` reads the rule's platform.
      const line = productLines.update(id, { name, parent, rule: rule && cleanRule(rule) });
      emit(by, "product_line.updated", about(line));
      return viewOf(line);
    },

    deleteProductLine(by, id) {
      // The name is taken before the deletion, because the event still needs it.
      const { name } = requireLine(id);
      productLines.delete(id);
      emit(by, "product_line.deleted", { product_line_id: id, name });
    },
  };
}

/** Without the blanks, repeats and empty lists that a form leaves behind. */
function cleanRule(rule: ProductLineRule): ProductLineRule {
  // The rule is rebuilt from the fields of its own platform, so other fields are dropped. A manual
  // rule keeps `product_ids` even when nothing is left in it, whereas the other platforms lose
  // their empty lists.
  switch (rule.platform) {
    case "manual":
      return { platform: "manual", product_ids: cleanValues(rule.product_ids) };
    case "amazon": {
      const { asins, sku_prefixes } = rule;
      const brand = rule.brand?.trim();
      return { platform: "amazon", ...cleanLists({ asins, sku_prefixes }), ...(brand && { brand }) };
    }
    case "shopify": {
      const { collection_ids, tags, vendors, product_types } = rule;
      return { platform: "shopify", ...cleanLists({ collection_ids, tags, vendors, product_types }) };
    }
  }
}

/**
 * With asins [" B1 ", "B1"] and sku_prefixes [" "], the result is { asins: ["B1"] }: the second
 * list ends up empty and its field goes.
 */
function cleanLists(lists: Record<string, readonly string[] | undefined>): Record<string, string[]> {
  const cleaned = Object.entries(lists).map(([field, values]) => [field, cleanValues(values)] as const);
  return Object.fromEntries(cleaned.filter(([, values]) => values.length > 0));
}

function cleanValues(values: readonly string[] = []): string[] {
  // Trimming comes before the Set, so "A" and "A " count as a repeat. A blank becomes an empty
  // list, which `flatMap` flattens away.
  return [...new Set(values.flatMap((value) => value.trim() || []))];
}
