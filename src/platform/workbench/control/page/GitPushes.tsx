import { useState } from 'react';
import { Button, TextField } from '../../../../ui/kit/index.ts';
import { Section } from './Section.tsx';
import { act } from './useControl.ts';

export function GitPushes() {
  const [repository, setRepository] = useState('acme/webapp');
  const [branch, setBranch] = useState('main');
  const [subject, setSubject] = useState('');
  return (
    <Section
      title="Git"
      note="Workmosaic looks for pushes 5 minutes after its start, then every 2 minutes. It finds new repositories every 6 hours"
    >
      <form
        className="grid items-end gap-2 sm:grid-cols-[10rem_8rem_minmax(0,1fr)_auto]"
        onSubmit={(event) => {
          event.preventDefault();
          act({ do: 'push', push: { repository, branch, commits: [subject] } });
          setSubject('');
        }}
      >
        <TextField
          label="Repository"
          value={repository}
          onChange={({ target }) => setRepository(target.value)}
        />
        <TextField label="Branch" value={branch} onChange={({ target }) => setBranch(target.value)} />
        <TextField
          label="Commit message"
          placeholder="Retry the upload"
          value={subject}
          onChange={({ target }) => setSubject(target.value)}
        />
        <Button type="submit" className="h-9" disabled={subject.trim() === ''}>
          Commit and push
        </Button>
      </form>
    </Section>
  );
}
