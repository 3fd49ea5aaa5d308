/** Nobody sits at the terminal, and a model reads the output. */
export const PLAIN_OUTPUT: Readonly<Record<string, string>> = {
  TERM: "dumb",
  PAGER: "cat",
  GIT_PAGER: "cat",
  GIT_TERMINAL_PROMPT: "0",
  // Programs word their errors in English then, whatever the person's language. The character set stays.
  LANGUAGE: "en",
};
