/** The end of the help of the program, and of each front end that calls a model. */
export const ENVIRONMENT_HELP = `
Environment:
  QUORVANE_BASE_URL  the address of the model API, without "/messages" (required)
  QUORVANE_API_KEY   the key for that API (required, unless it is stored as a credential)
  KIV_HOME           where sessions, profiles and credentials live; by default ~/.kiv

Example:
  export QUORVANE_BASE_URL=https://models.example.com/v1 QUORVANE_API_KEY=...
  kiv headless "How many lines has notes.txt?"`;
