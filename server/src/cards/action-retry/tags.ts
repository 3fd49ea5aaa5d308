/** Tags under which a brand's post is least out of place, the best first. */
const TAG_PREFERENCE_TOKENS = ["discussion", "general", "question", "other", "讨论", "综合"];

/** For a forum that takes no post without a tag. */
export function pickBestTag(availableTags: readonly string[], userNote = ""): string | undefined {
  const note = userNote.trim().toLowerCase();
  const named = availableTags.find((tag) => tag !== "" && note.includes(tag.toLowerCase()));
  const preferred = TAG_PREFERENCE_TOKENS.flatMap((word) =>
    availableTags.filter((tag) => tag.toLowerCase().includes(word)),
  );
  return named ?? preferred[0] ?? availableTags[0];
}

/** As the forum writes it. Nothing for a tag that it doesn't offer. */
export function canonicalizeTag(candidate: string | undefined, availableTags?: readonly string[]): string | undefined {
  const wanted = candidate?.trim();
  if (!wanted) return undefined;
  return availableTags ? availableTags.find((tag) => tag.toLowerCase() === wanted.toLowerCase()) : wanted;
}
