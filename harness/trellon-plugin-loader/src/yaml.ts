import type { ScalarTag } from "yaml";
import { stringifyString } from "yaml/util";
import { isJsExpr } from "./expression.ts";

const expressionTag: ScalarTag = {
  tag: "tag:yaml.org,2002:js",
  identify: isJsExpr,
  resolve: (source) => ({ __jsExpr: source }),
  stringify: ({ value, type }, ...context) =>
    stringifyString({ value: isJsExpr(value) ? value.__jsExpr : String(value), type }, ...context),
};

/** Options for the `yaml` library under which entry lists are read and written: `!!js` tags an expression. */
export const entryListSchema = { customTags: [expressionTag] };
