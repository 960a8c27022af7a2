import fc from 'fast-check';

/** The same generated cases at every run, so that a red test is always about a change. `FC_SEED` tries others. */
fc.configureGlobal({ seed: Number(process.env.FC_SEED ?? 20_261_226) });
