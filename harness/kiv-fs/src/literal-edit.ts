import { FsError } from "./fs-error.ts";
import type { FsLiteralEdit } from "./mutation.ts";

/** The one form in which texts are compared and edited. */
export function withLfEndings(text: string): string {
  return text.replaceAll("\r\n", "\n");
}

/** Replaces literal text in a text with LF endings. All line endings of the edit count as LF. */
export function applyLiteralEdit(text: string, edit: FsLiteralEdit, displayPath: string): string {
  const oldString = withLfEndings(edit.oldString);
  if (oldString === "") throw new FsError("old_string must be a non-empty string", "FS_EDIT_NOT_FOUND");
  refuseLoneSurrogate("old_string", oldString);
  refuseLoneSurrogate("new_string", edit.newString);
  const pieces = text.split(oldString);
  const count = pieces.length - 1;
  if (count === 0) throw new FsError(`old_string was not found in "${displayPath}"`, "FS_EDIT_NOT_FOUND");
  if (count > 1 && !edit.replaceAll) {
    throw new FsError(
      `old_string matched ${count} times in "${displayPath}"; provide a more specific old_string or set replace_all to true`,
      "FS_AMBIGUOUS_EDIT",
    );
  }
  return pieces.join(withLfEndings(edit.newString));
}

/** Half of a surrogate pair matches inside a character, and what is left of that would be written as U+FFFD. */
function refuseLoneSurrogate(name: string, text: string): void {
  if (text.isWellFormed()) return;
  throw new FsError(`${name} holds half of a character, such as an emoji; give the whole character`, "FS_NOT_TEXT");
}
