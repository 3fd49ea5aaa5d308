/**
 * The Linux capabilities that a command of root keeps, with their numbers: those over files, ids and processes, which
 * builds and installations need. With any other, such as the one to mount, it could escape its sandbox.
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
