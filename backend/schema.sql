-- The tables of the account service, for an empty database of PostgreSQL 15 or later. Who asks is
-- told by the role and by the claims of the access token in "request.jwt.claims".

DO $$ BEGIN
    IF to_regrole('anon') IS NULL THEN CREATE ROLE anon NOLOGIN; END IF;
    IF to_regrole('authenticated') IS NULL THEN CREATE ROLE authenticated NOLOGIN; END IF;
    -- Whose second factor is still missing: no table grants it anything.
    IF to_regrole('half_signed_in') IS NULL THEN CREATE ROLE half_signed_in NOLOGIN; END IF;
END $$;

CREATE FUNCTION caller_claims() RETURNS jsonb LANGUAGE sql STABLE
RETURN nullif(current_setting('request.jwt.claims', true), '')::jsonb;

CREATE FUNCTION caller_id() RETURNS uuid LANGUAGE sql STABLE
RETURN (caller_claims() ->> 'sub')::uuid;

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
    last_active timestamptz, is_login boolean NOT NULL DEFAULT true, session_id text,
    PRIMARY KEY (user_id, id));
CALL rows_belong_to_users('active_devices');

-- Only the device itself writes that it is signed in: that tells which session is to end with it.
CREATE FUNCTION set_session_id() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN
    NEW.session_id := caller_claims() ->> 'session_id';
    RETURN NEW;
END $$;
CREATE TRIGGER set_session_id BEFORE INSERT OR UPDATE ON active_devices
    FOR EACH ROW WHEN (NEW.is_login) EXECUTE FUNCTION set_session_id();

CREATE TABLE support_tickets (id uuid PRIMARY KEY DEFAULT gen_random_uuid(),
    user_id uuid NOT NULL DEFAULT caller_id(), title text NOT NULL, description text, category text,
    priority text, status text NOT NULL DEFAULT 'open', attachment_url text,
    created_at timestamptz NOT NULL DEFAULT now());
ALTER TABLE support_tickets ENABLE ROW LEVEL SECURITY;
CREATE POLICY own_tickets ON support_tickets TO authenticated
    USING (user_id = (SELECT caller_id())) WITH CHECK (user_id = (SELECT caller_id()));
-- What was asked stays as it was asked, with the staff's answers; its time is the service's.
GRANT SELECT, INSERT (user_id, title, description, category, priority, status, attachment_url),
    UPDATE (status) ON support_tickets TO authenticated;

-- What cloud sync carries. "encrypted_" columns are sealed under the user's master password, which
-- never gets here; all others stand in the clear.
CREATE TABLE folders (user_id uuid DEFAULT caller_id(), id text, name text NOT NULL, type text,
    updated_at timestamptz, PRIMARY KEY (user_id, id));
CALL rows_belong_to_users('folders');

CREATE TABLE connections (user_id uuid DEFAULT caller_id(), id text, name text NOT NULL, type text,
    color_value bigint, folder_id text, encrypted_details text NOT NULL, updated_at timestamptz,
    PRIMARY KEY (user_id, id));
CALL rows_belong_to_users('connections');

CREATE TABLE ssh_clients (user_id uuid DEFAULT caller_id(), id text, name text NOT NULL,
    encrypted_details text NOT NULL, updated_at timestamptz, PRIMARY KEY (user_id, id));
CALL rows_belong_to_users('ssh_clients');

CREATE TABLE storage_hosts (user_id uuid DEFAULT caller_id(), id text, name text NOT NULL,
    protocol text NOT NULL, folder_id text, encrypted_fields text NOT NULL, updated_at timestamptz,
    PRIMARY KEY (user_id, id));
CALL rows_belong_to_users('storage_hosts');

CREATE TABLE ssh_keys (user_id uuid DEFAULT caller_id(), id text, name text NOT NULL, key_type text,
    encrypted_private_key text NOT NULL, encrypted_passphrase text, public_key text,
    updated_at timestamptz, PRIMARY KEY (user_id, id));
CALL rows_belong_to_users('ssh_keys');

CREATE TABLE saved_queries (user_id uuid DEFAULT caller_id(), id text,
    encrypted_details text NOT NULL, updated_at timestamptz, PRIMARY KEY (user_id, id));
CALL rows_belong_to_users('saved_queries');

-- The user's vault: the master password sealed under the recovery code, and a text that only the
-- master password opens.
CREATE TABLE vault_recovery_backups (user_id uuid PRIMARY KEY DEFAULT caller_id(),
    recovery_encrypted_payload text, encrypted_vault_payload text, updated_at timestamptz);
CALL rows_belong_to_users('vault_recovery_backups');

CREATE TABLE support_ticket_messages (id uuid PRIMARY KEY DEFAULT gen_random_uuid(),
    ticket_id uuid NOT NULL REFERENCES support_tickets ON DELETE CASCADE, sender_id uuid,
    message text NOT NULL, is_admin boolean NOT NULL DEFAULT false, attachment_url text,
    created_at timestamptz NOT NULL DEFAULT now());
CREATE INDEX ON support_ticket_messages (ticket_id);
ALTER TABLE support_ticket_messages ENABLE ROW LEVEL SECURITY;
-- The tickets that a caller sees are their own.
CREATE POLICY own_threads ON support_ticket_messages FOR SELECT TO authenticated
    USING (ticket_id IN (SELECT id FROM support_tickets));
CREATE POLICY own_replies ON support_ticket_messages FOR INSERT TO authenticated
    WITH CHECK (ticket_id IN (SELECT id FROM support_tickets)
        AND sender_id = (SELECT caller_id()) AND NOT is_admin);
GRANT SELECT, INSERT (ticket_id, sender_id, message, is_admin, attachment_url)
    ON support_ticket_messages TO authenticated;

CREATE TABLE product_roadmap (id uuid PRIMARY KEY DEFAULT gen_random_uuid(), title text NOT NULL,
    description text, type text, status text, target_version text,
    created_at timestamptz NOT NULL DEFAULT now());
GRANT SELECT ON product_roadmap TO anon, authenticated;
