/**
 * What a command of the superuser keeps of its powers, by number: those over the files, ids and processes that builds and
 * installations deal with. With any other, such as mounting, it could leave its sandbox.
 */
export const KEPT_CAPABILITIES = {
  CAP_CHOWN: 0,
  CAP_DAC_OVERRIDE: 1,
  CAP_FOWNER: 3,
  CAP_FSETID: 4,
  CAP_KILL: 5,
  CAP_SETGID: 6,
  CAP_SETUID: 7,
  CAP_NET_BIND_SERVICE: 10,
} as const;
