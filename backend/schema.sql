-- The tables of the account service, for an empty database of PostgreSQL 15 or later. Who asks is
-- told by the role and by the claims of the access token in "request.jwt.claims".

DO $$ BEGIN
    IF to_regrole('anon') IS NULL THEN CREATE ROLE anon NOLOGIN; END IF;
    IF to_regrole('authenticated') IS NULL THEN CREATE ROLE authenticated NOLOGIN; END IF;
END $$;

CREATE FUNCTION caller_id() RETURNS uuid LANGUAGE sql STABLE
RETURN (nullif(current_setting('request.jwt.claims', true), '')::jsonb ->> 'sub')::uuid;

-- Strictly later at each write, whatever was sent.
CREATE FUNCTION set_updated_at() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN
    NEW.updated_at := greatest(clock_timestamp(), OLD.updated_at + interval '1 microsecond');
    RETURN NEW;
END $$;

CREATE PROCEDURE rows_belong_to_users(of_table regclass) LANGUAGE plpgsql AS $$ BEGIN
    EXECUTE format('ALTER TABLE %s ENABLE ROW LEVEL SECURITY', of_table);
    EXECUTE format('CREATE POLICY own_rows ON %s TO authenticated USING (user_id = (SELECT caller_id()))
        WITH CHECK (user_id = (SELECT caller_id()))', of_table);
    EXECUTE format('GRANT SELECT, INSERT, UPDATE, DELETE ON %s TO authenticated', of_table);
    IF EXISTS (SELECT FROM pg_attribute WHERE attrelid = of_table AND attname = 'updated_at') THEN
        EXECUTE format('CREATE TRIGGER set_updated_at BEFORE INSERT OR UPDATE ON %s
            FOR EACH ROW EXECUTE FUNCTION set_updated_at()', of_table);
    END IF;
END $$;

-- The devices on which a user is signed in. A device that was signed out keeps its row.
CREATE TABLE active_devices (user_id uuid DEFAULT caller_id(), id text, device_name text,
    last_active timestamptz, is_login boolean NOT NULL DEFAULT true, PRIMARY KEY (user_id, id));
CALL rows_belong_to_users('active_devices');

CREATE TABLE support_tickets (id uuid PRIMARY KEY DEFAULT gen_random_uuid(),
    user_id uuid NOT NULL DEFAULT caller_id(), title text NOT NULL, description text, category text,
    priority text, status text NOT NULL DEFAULT 'open', attachment_url text,
    created_at timestamptz NOT NULL DEFAULT now());
CALL rows_belong_to_users('support_tickets');
