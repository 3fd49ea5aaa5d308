/*
 * Runs the text functions against malformed input to show that they return instead of throwing.
 * The table maps a label to each function, and assertSurvivesJunk gets it together with a list of
 * property names. Functions are listed by hand, so a new export is not covered until it is added
 * here.
 */
import { test } from "node:test";
import * as text from "@plenvaro/contracts/text";
import { assertSurvivesJunk } from "../junk.ts";

/**
 * These are names of properties that the functions read from their arguments, such as
 * requested_urls or commitment_known. A new option should be added here as well.
 */
const KEYS =
  "internal public commitment_known kind text hits sentence body bodyMax reply calls tool grounding after sources evidence ref requested_urls unreadable turn";

test("no check throws on junk", async () => {
  // The three functions are called without their object, so they must not rely on "this".
  const { sanitizeText, fencePayload, findViolations } = text.EXTERNAL_FENCE;
  await assertSurvivesJunk(
    {
      authorizationCheck: text.authorizationCheck,
      checkOutwardText: text.checkOutwardText,
      claimsIn: text.claimsIn,
      commitmentHits: text.commitmentHits,
      commitmentKnown: text.commitmentKnown,
      detectPaymentAccountChange: text.detectPaymentAccountChange,
      detectPromptInjectionIn: text.detectPromptInjectionIn,
      draftGroundingOf: text.draftGroundingOf,
      duplicateSentences: text.duplicateSentences,
      extractFigures: text.extractFigures,
      fenceMailFields: text.fenceMailFields,
      hasCommitment: text.hasCommitment,
      imageMentions: text.imageMentions,
      isReadOnlyToolName: text.isReadOnlyToolName,
      jsonInAnswer: text.jsonInAnswer,
      legacyAttachedAssets: text.legacyAttachedAssets,
      normalizeAskCategory: text.normalizeAskCategory,
      numbersOf: text.numbersOf,
      outwardProblems: text.outwardProblems,
      plainLinkKey: text.plainLinkKey,
      quotedFormText: text.quotedFormText,
      resolveTimeZone: text.resolveTimeZone,
      retractCardClaims: text.retractCardClaims,
      returnDateOf: text.returnDateOf,
      sayDoMismatches: text.sayDoMismatches,
      saysSaveToLibrary: text.saysSaveToLibrary,
      splitSentences: text.splitSentences,
      stem: text.stem,
      stripAttachmentClaims: text.stripAttachmentClaims,
      tokens: text.tokens,
      unsourcedClaims: text.unsourcedClaims,
      volatileTail: text.volatileTail,
      windowSpan: text.windowSpan,
      sanitizeText,
      fencePayload,
      findViolations,
      knowledgeBatchUnread: (batch) => text.knowledgeBatchUnread(batch),
      // The same junk serves as the internal and the public list, so both are read in one call.
      leaks: (draft, internal) => text.checkOutwardText(draft, { internal, public: internal }),
      // The kind is fixed because one such as "note" passes without any look at owner and
      // requester.
      refund: (target_owner, requester) => text.authorizationCheck({ kind: "refund", target_owner, requester }),
      // The reply claims a card, so there is a claim to hold the junk calls against.
      backing: (calls) => text.sayDoMismatches({ reply: "已经出卡了。", calls }),
    },
    KEYS.split(" "),
  );
});
