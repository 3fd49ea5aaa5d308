/*
 * Saves one company fact, named in the path, for a brand's owner. The port reports a refusal as a
 * value, and the handler turns that into an `ApiError`, so a client sees either the saved label or
 * an error.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { ApiError } from "../../gateway/api-error.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";

export interface CompanyFactsPort {
  saveCompanyFact(actor: Actor, field: string, value: string): FactSaved;
}

/** `saved` is the fact's Chinese label. A refusal has stored nothing. */
export type FactSaved =
  | { ok: true; saved: string }
  | { ok: false; code: "invalid_input" | "forbidden"; message: string };

const factBody = z.object({ value: z.string().max(1_000) });

export function companyFactRoutes(portOf: (actor: Actor) => Promise<CompanyFactsPort>): Route[] {
  return [
    orgRouteKinds(portOf).forOwners(
      {
        method: "put",
        path: "/v1/org/company-facts/:field",
        operationId: "saveCompanyFact",
        summary: "补一条公司资料：legal_name、postal_address、support_phone、support_email 或 website",
        body: factBody,
        returns: "{ saved }",
      },
      async ({ port, actor, path, context }) => {
        // The field name goes to the port straight from the URL. The names in the summary are
        // documentation and aren't checked here, so the port has to refuse others itself.
        const result = port.saveCompanyFact(actor, path("field"), (await body(context, factBody)).value);
        // Without this check a refusal would be answered like a success. It also narrows the type,
        // which is what makes `result.saved` readable below.
        if (!result.ok) throw new ApiError(result.code, result.message);
        return { saved: result.saved };
      },
    ),
  ];
}
