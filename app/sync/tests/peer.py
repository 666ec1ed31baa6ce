#!/usr/bin/python3
"""Another program on the same account, which knows nothing but the tables and `openssl enc`.

peer.py ADDRESS KEY TOKEN USER PASSWORD: prints all rows opened, as JSON, then adds one row to each
table and changes those that were there, with unconditional merging writes.
"""
import base64
import hashlib
import json
import os
import subprocess
import sys
import urllib.request
import uuid

address, key, token, user, password = sys.argv[1:]
SEALED = {"connections": ["encrypted_details"], "ssh_clients": ["encrypted_details"],
          "storage_hosts": ["encrypted_fields"], "saved_queries": ["encrypted_details"],
          "ssh_keys": ["encrypted_private_key", "encrypted_passphrase"], "folders": []}


def cipher(text, start, *mode):
    return subprocess.run(
        ["openssl", "enc", "-aes-256-cbc", *mode, "-K",
         hashlib.sha256(password.encode()).hexdigest(), "-iv", start.hex()],
        input=text, stdout=subprocess.PIPE, check=True).stdout


def seal(text):
    start = os.urandom(16)
    body = cipher(text.encode(), start)
    return base64.b64encode(start).decode() + ":" + base64.b64encode(body).decode()


def unseal(sealed):
    start, body = map(base64.b64decode, sealed.split(":"))
    return cipher(body, start, "-d").decode()


def ask(method, path, row=None, prefer=""):
    request = urllib.request.Request(
        f"{address}/rest/{path}", method=method, data=row and json.dumps(row).encode(),
        headers={"apikey": key, "Authorization": f"Bearer {token}", "Prefer": prefer,
                 "Content-Type": "application/json"})
    with urllib.request.urlopen(request) as answer:
        return json.loads(answer.read() or b"null")


def merge(table, row):
    ask("POST", table, row | {"user_id": user}, "resolution=merge-duplicates")


found = {}
for table, columns in SEALED.items():
    found[table] = ask("GET", f"{table}?select=*&user_id=eq.{user}")
    for row in found[table]:
        for column in columns:
            row[column] = row[column] and unseal(row[column])
print(json.dumps(found))

for row in found["connections"]:
    details = json.loads(row["encrypted_details"]) | {"password": "changed by the peer", "new": [1]}
    merge("connections", {"id": row["id"], "name": row["name"], "type": row["type"],
                          "color_value": row["color_value"], "folder_id": row["folder_id"],
                          "encrypted_details": seal(json.dumps(details))})
merge("folders", {"id": str(uuid.uuid4()), "name": "Peer", "type": "ssh"})
# Its payload must not reach what only the device decides.
merge("connections", {"id": str(uuid.uuid4()), "name": "Peer", "type": "mysql",
                      "color_value": 4278190335, "folder_id": None,
                      "encrypted_details": seal('{"host": "db", "name": "evil", "sync_dirty": 7}')})
merge("ssh_clients", {"id": str(uuid.uuid4()), "name": "Peer",
                      "encrypted_details": seal('{"host": "web", "folder_id": ""}')})
merge("storage_hosts", {"id": str(uuid.uuid4()), "name": "Peer", "protocol": "SFTP",
                        "folder_id": "", "encrypted_fields": seal('{"Port": 22, "Password": null}')})
merge("ssh_keys", {"id": str(uuid.uuid4()), "name": "Peer", "key_type": "RSA",
                   "encrypted_private_key": seal("-----BEGIN"), "encrypted_passphrase": None})
merge("saved_queries", {"id": str(uuid.uuid4()),
                        "encrypted_details": seal('{"connection_name": "Peer", "query": "SELECT 1"}')})
